// port_claim.h: the printer's sockets at 127.0.0.1, which it keeps over a firmware reset. Nobody
// else can listen at the same ports of ::1, to which "localhost" leads too.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct claimed_port {
    std::uint16_t number;
    bool is_udp = false;
};

// Returns a socket for each port; those for TCP listen. When somebody has one of the ports, at
// either address, all move by the same offset. Ends the program when there is none that fits. The
// sockets are kept under `name` (kept_files.h).
std::vector<int> port_claim(const std::string &name, const std::vector<claimed_port> &usual);

// The port of such a socket.
std::uint16_t port_of(int socket);
