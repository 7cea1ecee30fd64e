// http_resource.h: pages of the web server that a module answers by itself.
//
// A request is known by its handle, which is never 0. All calls return 0, or a negative value when
// they fail, which they do as soon as the client has gone.
#pragma once

#include <cstdint>

using http_request_t = std::uint32_t;

enum http_event_t : std::uint32_t {
    http_event_header,
    http_event_body,      // a piece of it
    http_event_body_end,  // the request is complete: the rest of the body, if any
    http_event_reset,     // the client has gone
};

// Runs in the web server's thread. The buffer, if there is one, is the resource's until it gives it
// back.
using http_data_callback = int (*)(http_request_t request, std::uint32_t event, void *buffer,
                                   std::uint32_t size);

// A port of 0 stands for all of them.
int http_register_resource(const char *path, std::uint16_t port, http_data_callback callback);

int http_resource_buffer_free(http_request_t request, void *buffer);

// --- the answer, in this order, and not from the web server's own thread

enum http_status_t : int { http_ok = 1, http_conflict = 12 };
enum http_content_type_t : int { http_plain_text = 2 };

int http_resource_set_status(http_request_t request, http_status_t status);
int http_resource_set_content_type(http_request_t request, http_content_type_t type);
int http_resource_send_header(http_request_t request);
// The buffer comes from mem_malloc() and is the web server's from now on, unless the call fails.
int http_resource_send_data(http_request_t request, void *buffer, std::uint32_t length);
int http_resource_send_done(http_request_t request);
