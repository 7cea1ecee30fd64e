// http.h: the web server. It speaks HTTP/1.1 on ports 80 and 631, over TLS on 443, and over USB.
//
//   http_resource.h   how a module registers a path, reads requests and answers them
//   http_reply.h      the same in fewer calls, for small requests and answers
//   http_login.h      the administrator's password, and who may change things
//   http_usb.h        the USB channels
//   tls/              TLS, and the printer's certificate
//
// Inside: the listener starts a thread for each client. That thread runs a `connection`, which
// reads from a `transport`, has `request_parser` take the bytes apart, finds the resource in the
// registry, and hands it an `http_context` by handle.
#pragma once

// What the product says about its site. Texts are terminated.
struct http_config_t {
    char version[12];        // the site's
    char home_page[192];     // the maker's
    char document_root[64];  // the folder of the site's files
    char index_page[64];     // what "/" stands for
};

// The product defines this. Returns 0, or -1 for a null pointer.
int http_config_get(http_config_t *config);

// Starts the web server, and registers the command "http". The ports open when all services have
// started.
void http_init();
