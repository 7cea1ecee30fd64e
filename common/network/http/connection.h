// connection.h: serves the requests of one client, in the calling thread.
#pragma once

#include "common/network/http/timing.h"
#include "common/network/http/transport.h"

// Returns when the connection is to be closed or, on USB, to start afresh. The first request's
// header must be complete by `first_header`.
void http_serve_connection(transport &line, const http_deadline &first_header,
                           http_idle_since &idle_since);
