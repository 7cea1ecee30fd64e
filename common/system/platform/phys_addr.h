// phys_addr.h: the hardware address that identifies the printer. The network layer defines it.
#pragma once

#include <cstdint>

// Stores the machine's own address (see plat_get_mac_address()), and fills up what is left of the
// `count` bytes with zeros. Returns 0.
int net_iface_get_phys_addr(std::uint8_t *address, std::uint8_t count);
