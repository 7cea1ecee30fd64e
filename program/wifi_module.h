// wifi_module.h: plugs the Wi-Fi module that the user chose into the board.
#pragma once

#include "machine/board/board.h"
#include "program/options.h"

// The module's MAC address is drawn at the first start, and kept in the state folder. Ends the
// program with a clear line and status 2 when there is no such module.
void wifi_module_fit(machine::board &board, const options &chosen);
