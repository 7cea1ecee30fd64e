// w5j2_events.h: events of the W5J2's driver, which go to all handlers, one after another, in the
// thread "dlan_drvr_events".
#pragma once

#include <cstdint>

// Events of the driver itself. All others are the module's, with its numbers.
constexpr std::uint32_t dlanevent_woken = 0x80000001;  // the module has woken the printer
constexpr std::uint32_t dlanevent_host_sleep_on = 0x80000002, dlanevent_host_sleep_off = 0x80000003;

// `data` begins with the event's number, little-endian.
using dlanevent_handler = void (*)(const char *iface, const std::uint8_t *data,
                                   std::uint32_t length);

void dlanevent_init();
// Copies the data; the name must stay. Less than four bytes are ignored. Waits for room.
void dlanevent_post(const char *iface, const void *data, std::uint32_t length);

// Wait until the event that is being handled has been.
void dlanevent_register_handler(dlanevent_handler handler);
// Returns -1 when it wasn't registered.
int dlanevent_unregister_handler(dlanevent_handler handler);
