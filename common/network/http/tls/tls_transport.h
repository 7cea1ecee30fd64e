// tls_transport.h: TLS 1.2 and 1.3 over a client's TCP connection.
#pragma once

#include <memory>

#include "common/network/http/transport.h"

// Returns the session once the handshake is through. It uses the socket, which must outlive it.
// After a failure the connection has been ended, and the result is null.
std::unique_ptr<transport> tls_accept(socket_transport &socket);
