// options.h: what the user asked of ./printer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// What the printer's Ethernet cable leads to.
enum class network_kind {
    local,  // this computer alone, which reaches the printer, but not the other way
    nat,    // the same, but the printer may connect to anywhere
    tap,    // the LAN of a TAP device
    none,
};

struct options {
    std::string state;           // the folder of what the printer keeps when it is off
    std::string sheets;          // the folder of the printed sheets
    unsigned engine_speed = 0;   // how many times as fast as the real one
    unsigned scanner_speed = 0;  // the same
    network_kind network = network_kind::local;
    std::string tap_device;
    std::string wifi_module;           // its name, "none", or empty for the usual one
    std::string capture;               // the file for the network's frames, or empty
    std::optional<std::string> order;  // for the operator of a printer that runs already
    bool panel = false;                // show the panel of a printer that runs already
    bool quiet = false;                // leave the console as it is at power-on
    bool exit_on_halt = false;         // end with status 3 when the firmware halts
    bool stay_on = false;              // don't switch off at the end of a script
    bool service = false;              // start with service access on
};

constexpr int usage_status = 2;

// Ends the program after --help, and with a clear line and this status when something is wrong.
options read_options(int argc, char **argv);
// Makes the folders for the state and the sheets if they are missing, and locks the first until the
// program ends. Ends it in the same way when that fails.
void claim_folders(const options &chosen);
// Ends it in the same way, for an option that turns out not to work.
[[noreturn]] void refuse(const std::string &what);
