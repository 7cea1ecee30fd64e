// consumables.h: the toner cartridge as the rest of the printer sees it: its status, its level, and
// who is told when they change. The counters are read through the consumable OIDs.
//
// Any thread may ask; the answers come from memory.
#pragma once

#include <cstdint>

enum consumable_status_t : std::uint8_t {
    CONSUMABLE_STATUS_OK = 0,
    CONSUMABLE_STATUS_MISSING = 1,
    CONSUMABLE_STATUS_MISMATCH = 2,  // not made for this printer
    CONSUMABLE_STATUS_OUT = 3,       // life end: only report pages still print
    CONSUMABLE_STATUS_LOW = 4,
    CONSUMABLE_STATUS_UNKNOWN = 0xFF,  // the chip hasn't been read yet
};

// Consumables are numbered from 0. This printer has one.
constexpr unsigned toner_cartridge = 0;

// How many toner cartridges the printer has.
unsigned consumable_get_num_consumables();

consumable_status_t consumable_get_status(unsigned consumable_num);
// From this level down to 1, a usable cartridge has the status CONSUMABLE_STATUS_LOW.
constexpr unsigned consumable_low_percent = 10;
// 0 to 100; 0 without a usable cartridge.
unsigned consumable_get_percent_remaining(unsigned consumable_num);
// The same, rounded down to a multiple of 10.
unsigned consumable_get_percent_remaining_stepped(unsigned consumable_num);

// Listeners are called in the toner thread: status listeners when the status has changed, level
// listeners when the stepped level has. All four return 0, or -1 when the list is full or the
// listener isn't on it.
using consumable_listener_t = void (*)(unsigned consumable_num);
int consumable_register_status_listener(consumable_listener_t listener);
int consumable_unregister_status_listener(consumable_listener_t listener);
int consumable_register_level_listener(consumable_listener_t listener);
int consumable_unregister_level_listener(consumable_listener_t listener);
