#include "common/pwr_mgr/pwr_mgr.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/debug/assert.h"

namespace {

constexpr int max_drivers = 64;
constexpr std::size_t name_length = 10;
constexpr std::uint8_t first_order = 15;  // its driver has id 0

struct power_driver {
    char name[name_length + 1] = {};
    pwr_mgr_callback_t callback = nullptr;
    std::uint8_t order = 0;
    std::uint8_t mode = 0;
    bool powered = true;
    int id = -1;
};

struct {
    power_driver drivers[max_drivers];
    int count = 0;
    int next_id = 1;
    std::uint8_t level = pwr_mgr_on_e;
} power;

power_driver &find_or_create(const char *name)
{
    for (int i = 0; i < power.count; ++i) {
        if (std::strncmp(power.drivers[i].name, name, name_length) == 0)
            return power.drivers[i];
    }
    DBG_ASSERT(power.count < max_drivers);
    power_driver &driver = power.drivers[power.count++];
    std::strncpy(driver.name, name, name_length);
    return driver;
}

void set_powered(int id, bool powered)
{
    for (int i = 0; i < power.count; ++i) {
        if (power.drivers[i].id == id)
            power.drivers[i].powered = powered;
    }
}

}  // namespace

void pwr_mgr_change_level(pwr_mgr_level_t level)
{
    constexpr std::uint8_t power_up = 0;
    constexpr std::uint8_t power_down = 1;
    bool down = level > power.level;
    power.level = level;
    std::vector<power_driver *> drivers;
    for (int i = 0; i < power.count; ++i)
        drivers.push_back(&power.drivers[i]);
    std::ranges::stable_sort(drivers, {}, &power_driver::order);
    if (!down)
        std::ranges::reverse(drivers);
    for (power_driver *driver : drivers) {
        if (driver->callback)
            driver->callback(std::min<std::uint8_t>(level, driver->mode),
                             down ? power_down : power_up);
    }
}

int pwr_mgr_register_driver(const char *name, pwr_mgr_callback_t callback, std::uint8_t order)
{
    power_driver &driver = find_or_create(name);
    driver.callback = callback;
    driver.order = order;
    if (driver.id < 0)
        driver.id = order == first_order ? 0 : power.next_id++;
    DBG_ASSERT(driver.id < max_drivers);
    return driver.id;
}

int pwr_mgr_set_driver_mode(const char *name, std::uint8_t mode)
{
    find_or_create(name).mode = mode;
    return 1;
}

void pwr_mgr_powered_up(int driver)
{
    set_powered(driver, true);
}

void pwr_mgr_powered_down(int driver)
{
    set_powered(driver, false);
}
