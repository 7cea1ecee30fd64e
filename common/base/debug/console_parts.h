// console_parts.h: declarations that the console's sources share.
#pragma once

#include <cstdint>

// What the "dbg" commands set. 0 is off, and any other number is on.
struct dbg_switches {
    std::uint32_t enable;      // dbg_printf() prints
    std::uint32_t blocking;    // and waits until its text has left
    std::uint32_t stamp_time;  // each text that is printed begins with the time
    std::uint32_t stamp_name;  // and with the thread's name
};
extern dbg_switches dbg_switch;

// Creates the thread "SerialIn", which waits to be resumed.
void dbg_serial_in_start();
// Whether it has carried out all that it has read. Bytes that are still in the UART don't count.
bool dbg_serial_in_is_idle();

void dbg_cmd_register();
