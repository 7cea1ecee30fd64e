// network.h: connects the board's Ethernet cable to the network that the user chose, and puts the
// Wi-Fi networks around it, of which "home" is on that network too.
#pragma once

#include "machine/board/board.h"
#include "program/options.h"

// Ends the program with a clear line and status 2 when that network can't be had.
void network_connect(machine::board &board, const options &chosen);
// Call it when all services have started. Where no ports are forwarded, the printer counts as ready
// then: its clock, which was fast so far, slows down, and the file "ports" appears. With forwarded
// ports, that happens when the printer has its address.
void network_firmware_started();
