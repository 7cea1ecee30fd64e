// http_reply.h: for event resources that read and answer in one go, within their callback.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "common/network/http/request_parser.h"

// A copy of the request's line and fields. Empty once the request has ended.
request_head http_request_head(http_request_t request);

// Like http_resource_read(), with the server's own time-out for a stalled client. After an error
// the request has been answered and has ended.
int http_read_some(http_request_t request, std::span<char> buffer);
// The whole body. Nothing when it is longer than `limit` or incomplete: the request has then been
// answered and has ended.
std::optional<std::string> http_read_all(http_request_t request, std::size_t limit);

// These send a whole answer, and end the request. If an answer was begun already, they drop the
// connection.
void http_reply(http_request_t request, http_status_t status, http_content_type_t type,
                std::string_view body, const http_pairs &fields = {});
// As plain text: the status, and the explanation if there is one.
void http_reply_status(http_request_t request, http_status_t status,
                       std::string_view explanation = {}, const http_pairs &fields = {});

// The printer's URI as the client would write it, without a path: "https://printer.local:8443".
// Empty once the request has ended.
std::string http_own_origin(http_request_t request);
// The same for its TLS port.
std::string http_secure_origin(http_request_t request);
