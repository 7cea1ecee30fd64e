// port_claim.h: a port that other printers leave alone, also while this one's firmware restarts and
// nothing listens there.
#pragma once

#include <cstdint>
#include <functional>

// Returns false when another printer has the port, or `listen` can't use it.
bool port_claim(std::uint16_t number, const std::function<bool()> &listen);

// Has the program that a firmware reset starts keep the claims. Call it after other descriptors
// were marked to be closed then.
void port_claims_prepare_restart();
