// phys_addr.h: the hardware address that identifies the printer. The network layer defines it.
#pragma once

#include <cstdint>

// Stores the hardware address of the first link, 6 bytes, and fills up with zeros. Returns 0.
int net_iface_get_phys_addr(std::uint8_t *address, std::uint8_t count);
