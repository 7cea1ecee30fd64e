// network.h: connects the board's Ethernet cable to the network that the user chose, and puts the
// Wi-Fi networks around it, of which "home" is on that network too.
#pragma once

#include "machine/board/board.h"
#include "program/options.h"

// Ends the program with a clear line and status 2 when that network can't be had.
void network_connect(machine::board &board, const options &chosen);
// Call it when all services have started.
void network_firmware_started();
