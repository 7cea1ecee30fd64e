// tap_network.h: connects a cable to a TAP device of the host.
#pragma once

#include <string>

#include "machine/network/cable.h"

namespace machine {

// The device must exist. Returns 0, or the host's error number. The connection lasts until the
// program ends, or until the device is deleted: then the cable loses its link.
int connect_to_tap(cable &to_printer, const std::string &device);

}  // namespace machine
