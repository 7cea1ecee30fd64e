// pwr_mgr.h: the power manager. The printer saves power when nothing is to do, and wakes when
// something is.
//
// Every block has a power driver, in one of 15 groups: see pwr_group_t. On the way down the groups
// follow one after another, on the way up in reverse. Groups 1 to 5 belong to the panel and to
// pages, the others to input and output and to the core. These can come up alone for a moment, say
// to answer the network.
#pragma once

#include <cstdint>

enum pwr_mgr_level_t : std::uint8_t {
    pwr_mgr_on_e,
    pwr_mgr_reduced_power_e,
    pwr_mgr_lowest_power_e,
    pwr_mgr_off_e,
};

// --- for clients. Interrupt handlers may request a state.

// Allocates a client id. The name is for the log.
unsigned pwr_mgr_get_uid(const char *name);
// Marks the client as active. Returns when the whole printer has power.
void pwr_mgr_go_active_wait(unsigned uid);
void pwr_mgr_go_idle(unsigned uid);

// Keeps the printer awake for its lifetime.
class pwr_active_guard {
public:
    explicit pwr_active_guard(unsigned uid) : uid_{uid} { pwr_mgr_go_active_wait(uid); }
    ~pwr_active_guard() { pwr_mgr_go_idle(uid_); }
    pwr_active_guard(const pwr_active_guard &) = delete;
    pwr_active_guard &operator=(const pwr_active_guard &) = delete;

private:
    unsigned uid_;
};

// Wakes the printer, and lets it save power again after the idle time.
constexpr std::uint32_t pwr_mgr_full_wake = 2;
// The lower half of a request whose upper half is a time.
constexpr std::uint32_t pwr_mgr_timed_io_wake = 0x8001;
constexpr std::uint32_t pwr_mgr_longest_io_msec = 0x7FFF;  // the time has 15 bits
// Keeps or brings input and output up for this long.
constexpr std::uint32_t pwr_mgr_io_wake(std::uint32_t milliseconds)
{
    return (milliseconds < pwr_mgr_longest_io_msec ? milliseconds : pwr_mgr_longest_io_msec) << 16 |
           pwr_mgr_timed_io_wake;
}
// `request` is pwr_mgr_full_wake or what pwr_mgr_io_wake() returns; `argument` is only logged.
// Returns at once, with 0 or -1 for another request.
int pwr_mgr_request_state(std::uint32_t request, std::uint32_t argument = 0);

enum pwr_mgr_cause_t : std::uint8_t {
    PWR_CAUSE_IDLE,
    PWR_CAUSE_PANEL_KEY,  // or anything else that the panel has to show, except errors
    PWR_CAUSE_NETWORK = 3,
    PWR_CAUSE_ERROR,
};
// Enters power saving now, and returns 0. Returns -1 when a client is active: then the panel's key
// takes effect when all have finished, unless new work comes before.
int pwr_mgr_request_power_down(std::uint8_t cause);
// Notes why the printer sleeps, or last woke, for "pwrmgr show".
void pwr_mgr_set_sleep_cause(std::uint8_t cause);

// Restarts the idle time.
void pwr_mgr_start_idle_timer();
// In seconds; 0: never.
std::uint16_t pwr_mgr_get_idle_time();
void pwr_mgr_set_idle_time(std::uint16_t seconds);

enum pwr_mgr_state_t : std::uint8_t {
    pwr_mgr_ready_e,         // everything is on
    pwr_mgr_to_ready_e,      // the groups of pages come up
    pwr_mgr_to_io_e,         // on the way to pwr_mgr_io_ready_e, from either side
    pwr_mgr_to_io_go_e,      // input and output come up, and the rest will follow
    pwr_mgr_io_ready_e,      // input and output alone are on
    pwr_mgr_to_low_e,        // they go down as well
    pwr_mgr_low_e,           // all have followed
    pwr_mgr_initializing_e,  // everything is on, and stays so until the printer has started
};
pwr_mgr_state_t pwr_mgr_get_state();

// --- for drivers

enum pwr_mgr_command_t : std::uint8_t {
    pwr_mgr_power_up_e,
    pwr_mgr_power_down_e,
    pwr_mgr_io_power_up_e,  // for a moment, while the printer sleeps
};

// The groups, in the order in which they go down.
enum pwr_group_t : std::uint8_t {
    pwr_group_mailbox = 1,  // to the low-power processor
    pwr_group_engine = 2,
    pwr_group_panel = 3,
    pwr_group_scan_motors = 3,
    pwr_group_images = 3,  // the blocks that process pages
    pwr_group_cdma = 4,
    pwr_group_cpu = 4,  // has nothing to switch off; the core sleeps in pwr_group_asic
    pwr_group_clocks = 5,
    pwr_group_high_voltage = 5,
    // Those from here on can come up alone.
    pwr_group_delay = 6,
    pwr_group_network = 7,
    pwr_group_usb = 7,
    pwr_group_feeder_sensors = 8,
    // The drivers of those from here on run with interrupts masked, and must report at once: no
    // other thread runs, since the devices that they need are being switched off.
    pwr_first_quiet_group = 9,
    pwr_group_uart = 11,
    pwr_group_timer = 12,
    pwr_group_tick = 12,
    pwr_group_gpio = 13,
    pwr_group_interrupt = 14,
    pwr_group_asic = 15,  // its driver has the id 0
};

// What a driver's callback returns.
constexpr int pwr_mgr_accepted = 1, pwr_mgr_refused = 0;

// Carries out a change to a pwr_mgr_level_t. Returns pwr_mgr_accepted, and reports completion with
// pwr_mgr_powered_up() or pwr_mgr_powered_down(), at once or later. Any other result refuses to go
// down, and the printer wakes again.
using pwr_mgr_callback_t = int (*)(std::uint8_t level, std::uint8_t command);

// Returns the driver's id. A name has up to 10 characters, and is copied. One that is registered
// already keeps its id, and gets the new callback and group.
int pwr_mgr_register_driver(const char *name, pwr_mgr_callback_t callback, std::uint8_t group);
// The level that the driver takes while the printer saves power. With pwr_mgr_on_e it stays on. May
// come before the driver is registered. Returns 1.
int pwr_mgr_set_driver_mode(const char *name, std::uint8_t mode);

void pwr_mgr_powered_up(int driver);
void pwr_mgr_powered_down(int driver);
// Calls whichever of the two matches the level.
void pwr_mgr_followed(int driver, std::uint8_t level);

// --- off

// Ends all services and switches the printer off. Returns 0 when the board can't do that.
int pwr_mgr_go_off_power(std::uint32_t unused);
// Sets the function that cuts the power.
void pwr_mgr_set_off_callback(void (*switch_off)());

// --- start-up

// Creates the kernel objects behind the functions above.
void pwr_mgr_init_objects();
// Starts the manager's threads. The printer stays on until the panel has come up.
void pwr_mgr_start();
