/*
 * Keeps the table of power drivers and moves them group by group for the power manager. Each entry
 * holds what the driver was asked last and what it reported last; a group has followed when the
 * two agree. Drivers may report from within their callback or later, so the power manager asks for
 * a move first and then waits for the reports.
 */
#include "common/system/power/pwr_drivers.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "kits/board/cpu.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int most_drivers = 64;
// Names are told apart by their first ten characters only: two longer names that begin alike share
// one entry. The array's extra byte stays zero and ends the string.
constexpr std::size_t name_length = 10;

enum class asked : std::uint8_t { on, on_for_a_moment, down };

struct power_driver {
    char name[name_length + 1] = {};
    pwr_mgr_callback_t callback = nullptr;
    std::uint8_t group = 0;
    std::uint8_t mode = 0;  // the pwr_mgr_level_t that it takes to save power
    int id = -1;
    asked position = asked::on;
    bool powered = true;            // as the driver said last
    std::uint32_t called = 0;       // the core's cycle count when it was called last
    std::uint32_t wake_cycles = 0;  // from the call until it was up
};

struct {
    tx_mutex event_mutex;
    power_driver drivers[most_drivers];
    int count = 0;
    int next_id = 1;
} table;

std::span<power_driver> all_drivers()
{
    return {table.drivers, static_cast<std::size_t>(table.count)};
}

// Registering a driver and setting its mode may come in either order, since whichever is first
// creates the entry. Until a callback is set, pwr_drivers_lower() passes over it.
power_driver &find_or_create(const char *name)
{
    for (power_driver &driver : all_drivers()) {
        if (std::strncmp(driver.name, name, name_length) == 0)
            return driver;
    }
    DBG_ASSERT(table.count < most_drivers);
    power_driver &driver = table.drivers[table.count++];
    std::strncpy(driver.name, name, name_length);
    return driver;
}

power_driver *find(int id)
{
    auto drivers = all_drivers();
    auto found = std::ranges::find(drivers, id, &power_driver::id);
    return found == drivers.end() ? nullptr : &*found;
}

int call(power_driver &driver, std::uint8_t level, pwr_mgr_command_t command)
{
    // Noted before the callback, because a driver may report from within it that it is up, and the
    // wake time is counted from here.
    driver.called = cpu_read_cycle_counter();
    return driver.callback(level, command);
}

}  // namespace

void pwr_drivers_init()
{
    tx_mutex_create(table.event_mutex, "pwr mgr event mutex", true);
}

tx_mutex &pwr_event_mutex()
{
    return table.event_mutex;
}

int pwr_mgr_register_driver(const char *name, pwr_mgr_callback_t callback, std::uint8_t group)
{
    irq_guard masked;
    power_driver &driver = find_or_create(name);
    driver.callback = callback;
    driver.group = group;
    // A driver that registers again keeps its id and gets the new callback and group. Id 0 is set
    // aside for the ASIC's group; the others count from 1.
    if (driver.id < 0)
        driver.id = group == pwr_group_asic ? 0 : table.next_id++;
    DBG_ASSERT(driver.id < most_drivers);
    return driver.id;
}

int pwr_mgr_set_driver_mode(const char *name, std::uint8_t mode)
{
    irq_guard masked;
    find_or_create(name).mode = mode;
    return 1;
}

void pwr_drivers_note_report(int id, bool powered)
{
    power_driver *driver = find(id);
    if (!driver)
        return;
    driver->powered = powered;
    if (powered)
        driver->wake_cycles = cpu_read_cycle_counter() - driver->called;
}

bool pwr_drivers_lower(unsigned group)
{
    for (power_driver &driver : all_drivers()) {
        if (driver.group != group || !driver.callback || driver.position == asked::down)
            continue;
        if (driver.mode == pwr_mgr_on_e)
            continue;
        if (call(driver, driver.mode, pwr_mgr_power_down_e) != pwr_mgr_accepted) {
            // A driver that refuses counts as up, whatever it reported meanwhile. Its position is
            // unchanged, so a later raise calls only those that did go down.
            driver.powered = true;
            return false;
        }
        driver.position = asked::down;
    }
    return true;
}

void pwr_drivers_raise(unsigned group, pwr_mgr_command_t command)
{
    // Goes backwards, so the driver that was lowered last comes up first.
    for (int i = table.count - 1; i >= 0; --i) {
        power_driver &driver = table.drivers[i];
        if (driver.group != group || driver.position == asked::on)
            continue;
        // A driver that is already up for I/O isn't called for I/O again, but a full power-up
        // still calls it and makes it "on".
        if (driver.position == asked::on_for_a_moment && command != pwr_mgr_power_up_e)
            continue;
        driver.position = command == pwr_mgr_power_up_e ? asked::on : asked::on_for_a_moment;
        call(driver, pwr_mgr_on_e, command);
    }
}

bool pwr_drivers_followed(unsigned group)
{
    // A driver asked to go down that still counts as powered holds the group back. A group without
    // drivers has followed at once.
    return std::ranges::all_of(all_drivers(), [group](const power_driver &driver) {
        return driver.group != group || driver.powered == (driver.position != asked::down);
    });
}

void pwr_drivers_print()
{
    cmd_printf("%-10s  id  group  mode  state      wake time\n", "driver");
    for (const power_driver &driver : all_drivers()) {
        const char *state = driver.position == asked::down ? "down"
                            : driver.position == asked::on ? "on"
                                                           : "on for I/O";
        cmd_printf("%-10s  %2d  %5d  %4d  %-10s %u cycles%s\n", driver.name, driver.id,
                   driver.group, driver.mode, state, driver.wake_cycles,
                   driver.callback ? "" : " (no callback)");
    }
}
