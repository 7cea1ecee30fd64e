// http_login.h: the administrator's password, and who may change things over HTTP.
//
// Changes need HTTP Basic as "admin", over TLS or USB. There is no built-in password: until one is
// set on the serial console, nobody is admitted.
#pragma once

#include <cstddef>

#include "common/network/http/http_resource.h"

constexpr std::size_t http_longest_password = 32;

// An empty text removes the password. Returns 0, or -1 when it is too long or can't be stored.
// Tells the platform's observers (PLAT_EVENT_WEB_PASSWORD).
int http_set_password(const char *text, std::size_t length);
// Only a salted hash is stored, so this gives an empty text. Returns 0.
int http_get_password(char *buffer, std::size_t size);
bool http_has_password();

// Whether a password may travel on the request's connection: TLS or USB.
bool http_is_private(http_request_t request);

// Returns true for the administrator. Everybody else has then been answered, and the request has
// ended. Wrong passwords are refused one after another, each after a second.
bool http_admit_administrator(http_request_t request);

// Loads the password's hash, and registers OID_HTTP_ADMIN_PASSWORD.
void http_login_init();
