// net_iface.h: the printer's network interfaces.
#pragma once

#include <cstdint>

#include "common/system/platform/phys_addr.h"

// How many slots for interfaces there are, and the interface in a slot: 0 when it is empty.
unsigned net_iface_get_count();
unsigned net_iface_enum_to_index(unsigned slot);
// Returns 0, or a negative value when the interface has no link.
int net_iface_get_link_index(unsigned interface, unsigned *link);
