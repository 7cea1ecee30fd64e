// asic_pwr.h: the chip's power saving: core sleep, clocks, and the low-power processor that watches
// the wake sources meanwhile.
#pragma once

#include <cstdint>

// Registers the power drivers "asic", "clks" and "mbox", and the command "asicpwr".
void asic_pwr_init();

// --- time that goes on while the core sleeps and the kernel's tick stands still

// In ticks of 10 ms. Never behind the kernel's count. It wraps after 497 days: use differences.
std::uint32_t asic_pwr_get_system_ticks();

struct asic_pwr_tick_snapshot {
    std::uint32_t kernel_ticks;
    std::uint32_t ticks_asleep;
};
void asic_pwr_get_tick_snapshot(asic_pwr_tick_snapshot *snapshot);

// --- callbacks that run before the core may sleep, with interrupts masked

constexpr unsigned ASIC_LOW_POWER_MAX_CMDS = 30;

enum asic_low_power_kind : std::uint8_t {
    ASIC_LOW_POWER_TICK_STOPS = 2,  // the value is the tick count
};
using asic_low_power_cmd = void (*)(std::uint32_t value);
// More than ASIC_LOW_POWER_MAX_CMDS halt the firmware.
void asic_pwr_add_low_power_cmd(std::uint8_t kind, asic_low_power_cmd command);
// Calls those of that kind.
void asic_pwr_low_power_cmd(std::uint8_t kind, std::uint32_t value);

// For a callback of ASIC_LOW_POWER_TICK_STOPS: the core must wake after so many ticks at the
// latest, and stay awake for more than a second. The shortest time of all callbacks counts.
void asic_pwr_wake_within(std::uint32_t ticks);

// The register with the clock gates of the video channels (bits 0 and 1) and of the scanner (bits 4
// and 5).
constexpr std::uint32_t asic_clock_gates = 0xF8000010;

// --- the low-power processor

enum asic_lp_command : std::uint32_t {
    asic_lp_take_ethernet = 36,  // the MAC at that address; its frames wake the core
    asic_lp_allow_gpio = 40,     // 1: it may drive the pins, 0: it may not
};
// Writes a command and its argument into the processor's mailbox.
void asic_lp_send(std::uint32_t command, std::uint32_t argument = 0);
// Has it take the printer's Ethernet MAC.
void asic_pwr_arm_eth_wake();

// --- how long the core stays awake for the network, which the product defines

struct asic_power_limits {
    std::uint32_t awake_percent;  // these limits hold below it: see asic_power_schema
    std::uint32_t iowake_min;     // milliseconds awake for each event
};
// Events wake the core for a moment while the printer sleeps. The limits that hold depend on how
// much of this sleep, in percent, the core has been awake.
struct asic_power_schema {
    const char *name;
    asic_power_limits warn, under, target;  // by rising awake_percent
    asic_power_limits over;                 // above all of them
};
// Chooses by the network interfaces that must go on working. Returns 0, or -1 without a schema.
int asic_pwr_get_power_schema(const asic_power_schema **power_config);
enum asic_iface_kind : unsigned {
    asic_iface_ethernet = 1,
    asic_iface_wlan = 2,
    asic_iface_access_point = 4,  // the printer's own
};
// Returns an asic_iface_kind, or 0 for any other interface.
unsigned asic_pwr_iface_type(unsigned interface);
