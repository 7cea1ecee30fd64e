// local_port.h: ports on 127.0.0.1 that lead inside the board: to its USB cable, or its air. Their
// protocols have no login, so a port serves only root and the user who runs the printer, and only a
// few clients at a time.
//
// A web page in that user's browser passes this check. Its request begins with a method, such as
// "POST ", so `serve` must return when the first bytes aren't its protocol's.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

struct local_port {
    const char *name;      // in the file "ports"
    std::uint16_t number;  // or the next one that is free
    unsigned most_clients;
    // Runs in a host thread of its own for each client, whose socket is closed when it returns.
    std::function<void(int socket)> serve;
};

// Opens the port and adds it to the file "ports". Returns its number. Ends the program when there
// is none.
std::uint16_t local_port_open(local_port port);

// Has each read of a client's socket end with EAGAIN after so long without data.
void local_client_limit_silence(int socket, std::chrono::seconds longest);
