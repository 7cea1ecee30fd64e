// connection.h: serves the requests of one client, in the calling thread.
#pragma once

#include <optional>

#include "common/network/http/timing.h"
#include "common/network/http/transport.h"

// The tick since which the client would lose no request if it were disconnected; else nothing.
using http_idle_since = std::optional<std::uint32_t>;

// Returns when the connection is to be closed or, on USB, to start afresh. The first request's
// header must be complete by `first_header`.
void http_serve_connection(transport &line, const http_deadline &first_header,
                           http_idle_since &idle_since);
