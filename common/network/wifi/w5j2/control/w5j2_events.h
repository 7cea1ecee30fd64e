// w5j2_events.h: events of the W5J2 and its driver. Each goes to all handlers, one after another,
// in the thread "dlan_drvr_events".
#pragma once

#include <cstdint>

// Events of the driver itself. All others are the module's, with its numbers: see wlan_event in
// ../commands/command_codes.h.
constexpr std::uint32_t dlanevent_woken = 0x80000001;  // the module has woken the printer
constexpr std::uint32_t dlanevent_host_sleep_on = 0x80000002, dlanevent_host_sleep_off = 0x80000003;

// `iface` is "dlan0" or "uap0". `data` begins with the event's number (4), little-endian.
using dlanevent_handler = void (*)(const char *iface, const std::uint8_t *data,
                                   std::uint32_t length);

// Starts the thread, the first time.
void dlanevent_init();
// Copies the data, which is ignored when it is shorter than an event's number. Waits for room.
void dlanevent_post(const char *iface, const void *data, std::uint32_t length);

// Unless a handler calls them, these two wait until all handlers are through with the present
// event.
void dlanevent_register_handler(dlanevent_handler handler);
// Returns 0, or -1 when it wasn't registered.
int dlanevent_unregister_handler(dlanevent_handler handler);
