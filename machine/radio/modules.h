// modules.h: the Wi-Fi modules that the printer can be built with. Each has a row in modules.cpp.
#pragma once

#include <memory>
#include <span>

#include "machine/network/packets.h"
#include "machine/usb/host_port.h"

namespace machine {

class air;

struct module_model {
    const char *name;  // for --wifi-module
    // `address` is the one that its maker has stored in it.
    std::unique_ptr<usb_module> (*make)(air &around, const mac_address &address);
};

// The first one is built in unless the user chooses.
std::span<const module_model> module_models();

}  // namespace machine
