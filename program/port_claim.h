// port_claim.h: ports of 127.0.0.1 that other printers leave alone, also while this one's firmware
// restarts and nothing listens there. Nobody else can listen at the same ports of ::1.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

struct claimed_port {
    std::uint16_t number;
    bool is_udp = false;
};

// Claims all of them or none. Returns false when another printer has the first one, when somebody
// has one of them at ::1, to which "localhost" leads too, or when `listen` can't use them.
bool port_claim(const std::vector<claimed_port> &ports, const std::function<bool()> &listen);

// Has the program that a firmware reset starts keep the claims. Call it after other descriptors
// were marked to be closed then.
void port_claims_prepare_restart();
