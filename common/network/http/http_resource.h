// http_resource.h: paths of the web server that a module answers by itself.
//
// Every connection has a thread of its own, in which the resource's callback runs. The callback may
// read the body and answer right there, or return and leave both to other threads. The request
// lasts, without a time limit, until http_resource_send_done() or http_resource_reset(), or until
// the callback has been told that the client has gone.
//
// A request is known by its handle, which is never 0. Once the request has ended, every call with
// that handle returns -1. Unless said otherwise, calls return 0 or -1.
#pragma once

#include <cstdint>

enum class host_stage : std::uint8_t;
struct tm_sockaddr;

using http_request_t = std::uint32_t;

constexpr std::uint16_t http_port = 80;
constexpr std::uint16_t https_port = 443;  // the only one with TLS
constexpr std::uint16_t http_ipp_port = 631;
constexpr std::uint16_t http_all_ports = 0;  // for registrations

// Results beside 0 and -1.
constexpr int http_error_ipp_timeout = -3;
constexpr int http_error_absent = -11;
constexpr int http_error_too_long = -12;
constexpr int http_error_not_network = -13;

// --- registration
//
// A path that ends in "*" is a prefix, and null matches every path. Port 0 stands for all ports;
// any other is opened if need be, and also takes requests from USB. A path or a port must be given.
// The longest matching path wins. Registration returns -1 if the same path and port are taken.

// An event resource pulls the body with http_resource_read().
enum http_resource_event_t : std::uint32_t {
    http_event_request,  // the header has arrived
    http_event_aborted,  // the client has gone; the request ends when the callback returns
};
// `context` is what the resource was registered with.
using http_event_callback = void (*)(http_request_t request, http_resource_event_t event,
                                     void *context);

// Looks at the header, and returns false to leave the request to the next best resource.
using http_request_filter = bool (*)(http_request_t request);

// Registers an event resource. `filter` may be null.
int http_resource_register(const char *path, std::uint16_t port, http_request_filter filter,
                           http_event_callback callback, void *context);

// A data resource is handed a copy of the header and of each piece of the body.
enum http_data_event_t : std::uint32_t {
    http_event_header,
    http_event_body,      // a piece of it
    http_event_body_end,  // the request is complete: the rest of the body, if any
    http_event_reset,     // the client has gone, or the body couldn't be read or handed over
};
// The buffer, if there is one, is the resource's until it calls http_resource_buffer_free(). The
// result is ignored.
using http_data_callback = int (*)(http_request_t request, http_data_event_t event, void *buffer,
                                   std::uint32_t size);

enum class http_access : std::uint8_t {
    everybody,
    administrator,  // the server checks the login first, and the resource never sees it
};

// Registers a data resource.
int http_register_resource(const char *path, std::uint16_t port, http_data_callback callback,
                           http_access access = http_access::everybody);

// Frees the buffer even if the request has ended.
int http_resource_buffer_free(http_request_t request, void *buffer);

int http_resource_deregister(const char *path, std::uint16_t port);
// The context that the resource was registered with, or null.
void *http_resource_lookup(const char *path, std::uint16_t port);

// --- the request

enum http_method_t : std::uint8_t { http_get, http_put, http_post, http_delete, http_head };

// Returns -1 for any other method.
int http_resource_get_method(http_request_t request, http_method_t *method);
// The URI as it was received, valid while the request lasts, and the printer's own port (0 for
// USB). Either pointer may be null.
int http_resource_get_requested_resource(http_request_t request, const char **uri,
                                         std::uint16_t *port);

// The header as it was received, without a terminator. Returns -1 when the buffer is too small.
int http_resource_get_header_length(http_request_t request, std::uint32_t *length);
int http_resource_get_header(http_request_t request, char *buffer, std::uint32_t size);
// One field, with a terminator; the name's case doesn't matter. Also returns http_error_absent and
// http_error_too_long.
int http_resource_get_header_value(http_request_t request, const char *name, char *buffer,
                                   std::uint32_t size);

// The decoded arguments of the query, valid while the request lasts.
struct http_cgi_args {
    const char *const *names;
    const char *const *values;
    std::uint32_t count;
};
// Returns http_error_absent if there are none.
int http_resource_get_cgi_args(http_request_t request, http_cgi_args *arguments);

// False for USB.
int http_resource_is_network(http_request_t request, bool *is_network);
// True for TLS, which USB never has.
int http_resource_is_secure(http_request_t request, bool *is_secure);
// Returns http_error_not_network for USB.
int http_resource_get_local_address(http_request_t request, tm_sockaddr *address);
// The same for the client's.
int http_resource_get_client_address(http_request_t request, tm_sockaddr *address);
// The index of the interface (see net_iface.h) that leads to the client; 0 for USB.
int http_resource_get_interface(http_request_t request, unsigned *index);

// True when the request has ended, or its client has gone. Doesn't wait. A resource that waits long
// within its callback calls this about once a second, since nothing else watches the client then.
bool http_resource_is_broken(http_request_t request);
// True when the client has closed its half of the connection since its request. Those that have
// left do so, and a few that still read the answer. Doesn't wait either.
bool http_resource_may_have_left(http_request_t request);

// Where the client believes the printer to be. It may have come through a port forward, so URIs for
// it are made from this and never from the printer's own address and ports.
struct http_authority {
    // From the Host field, ready for a URI (IPv6 in brackets). If that is missing or invalid: the
    // connection's local address, or "localhost" for USB.
    char host[256];
    // From the Host field, else the connection's own (0 for USB).
    std::uint16_t port;
    // `port` less the connection's own (0 for USB).
    int port_offset;

    // Where the client reaches another of the printer's ports, if all forwards have the same
    // offset.
    std::uint16_t forwarded(std::uint16_t own_port) const
    {
        int moved = own_port + port_offset;
        return moved > 0 && moved <= UINT16_MAX ? moved : own_port;
    }
};
int http_resource_get_authority(http_request_t request, http_authority *authority);

// --- the body of a request to an event resource

// Waits for data, and lowers `*timeout_ms` by the time it took. Returns the number of bytes (as
// many as have arrived, up to `length`), 0 at the end of the body, or a negative value on an error.
// When the time has run out, `*timeout_ms` is 0, the result is negative (http_error_ipp_timeout on
// the IPP port) and the call may be repeated. After any other error `*timeout_ms` isn't 0.
int http_resource_read(http_request_t request, void *buffer, std::uint32_t length, int *timeout_ms);
// Sends "100 Continue" if the client has asked for it and hasn't got it yet.
int http_resource_send_continue(http_request_t request);
// How much the client may send ahead of the reader: at most 65535 bytes. Fails for USB.
int http_resource_set_rcvbuf(http_request_t request, std::uint32_t bytes);

// Says how far the client's print job is, so that its connection is kept for as long as the job.
// `before_job` holds beyond the answer, until the client's next request.
int http_resource_set_stage(http_request_t request, host_stage stage);

// --- the answer: status, header fields, send_header, data, send_done. Calls that come out of this
// order fail. They wait for a slow client as long as host_patience.h says.

// Numbers of the server's own. The codes that clients get are in response.cpp.
enum http_status_t : int {
    http_ok = 1,
    http_created,
    http_accepted,
    http_no_content,
    http_moved_permanently,
    http_not_modified,
    http_bad_request,
    http_unauthorized,
    http_forbidden,
    http_not_found,
    http_method_not_allowed,
    http_conflict,
    http_internal_error,
    http_service_unavailable,
    http_see_other,
    http_request_timeout,
    http_content_too_large,
    http_unsupported_media_type,
    http_header_too_large,
    http_not_implemented,
};

enum http_content_type_t : int {
    http_html,
    http_xml,
    http_plain_text,
    http_jpeg,
    http_png,
    http_svg,
    http_css,
    http_javascript,
    http_json,
    http_octet_stream,
    http_ipp,
    http_pem,
    http_pdf,
    http_soap,
};

int http_resource_set_status(http_request_t request, http_status_t status);
int http_resource_set_content_type(http_request_t request, http_content_type_t type);
// Without a length, or with -1, the body is sent in chunks, or to an HTTP/1.0 client up to the
// connection's end.
int http_resource_set_content_length(http_request_t request, std::int64_t length);
// Refuses texts with a line end.
int http_resource_add_header_field(http_request_t request, const char *name,
                                   std::uint32_t name_length, const char *value,
                                   std::uint32_t value_length);
int http_resource_send_header(http_request_t request);
// The buffer comes from mem_malloc() and is the web server's from now on, unless the call fails.
// Data beyond a promised length is refused.
int http_resource_send_data(http_request_t request, void *buffer, std::uint32_t length);
// The same, but returns the length instead of 0.
int http_resource_write(http_request_t request, void *buffer, std::uint32_t length);
// Ends the request, also when it fails: if the answer is incomplete, the connection is dropped.
int http_resource_send_done(http_request_t request);
// Ends the request, and drops the connection without an answer.
int http_resource_reset(http_request_t request);
