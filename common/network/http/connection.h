// connection.h: serves the requests of one client, in the calling thread.
#pragma once

#include "common/network/http/transport.h"

// Returns when the connection is to be closed or, on USB, to start afresh.
void http_serve_connection(transport &line);
