// air_port.h: the port "air" on 127.0.0.1, through which real Linux radios (scripts/wifi-host,
// wifi-radio) and other printers' airs join the one around this printer.
#pragma once

#include "machine/network/packets.h"

namespace machine {
class air;
}

void air_port_open(machine::air &around);
// Whether a radio behind the port has this address. For the core's thread.
bool air_port_has(const machine::mac_address &address);
