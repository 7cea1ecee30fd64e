// core_stream.h: serves a client of a local port (see local_port.h) whose session lives on the
// core's thread. The socket has one host thread that reads and one that writes.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

// All of this is called on the core's thread.
class core_session {
public:
    virtual ~core_session() = default;
    // False ends the connection.
    virtual bool receive(std::span<const std::uint8_t> arrived) = 0;
    // Asked when the client has been silent for as long as local_client_limit_silence() says.
    virtual bool may_be_silent() const { return true; }
};

// What a session can do with its client.
struct core_client {
    std::function<void(std::vector<std::uint8_t>)> send;
    // Ends the connection once all has been sent.
    std::function<void()> finish;
};

// Serves the client in a session that `begin` makes, on the core's thread. Returns when the
// connection has ended; the caller closes the socket. A client that doesn't read is thrown out.
void core_stream_serve(int socket,
                       const std::function<std::unique_ptr<core_session>(core_client)> &begin);
