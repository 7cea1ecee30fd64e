// power_config.cpp: the board's rules for saving power, and who follows them.
#include "common/system/power/power_config.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"

namespace {

// The columns are the power domains, of which 0, 4 and 6 have no driver. Numbers up to 3 are
// levels, the others a power_mode.
constexpr power_config_t board_config = {
    .version = 1,
    .wake_type = PWR_WAKE_TYPE_REDUCED,
    .base = {3, 4, 4, 4, 4, 4, 2, 2},
    .usb = {{4, 2, 4, 4, 4, 4, 4, 4}, {4, 3, 4, 4, 4, 4, 4, 4}},
    .ethernet = {{4, 4, 2, 4, 4, 4, 4, 4}, {4, 4, 3, 4, 4, 4, 4, 4}},
    .wifi = {{4, 4, 4, 2, 4, 4, 4, 4}, {4, 4, 4, 3, 4, 4, 4, 4}},
    .spare = {{4, 4, 4, 4, 2, 4, 4, 4}, {4, 4, 4, 4, 3, 4, 4, 4}},
    .panel = {{4, 4, 4, 4, 4, 2, 4, 4}, {4, 4, 4, 4, 4, 2, 4, 4}},
    .wake_type_other = {0, 0, 0, 0, 0, 0, 0, 0},
    .wake_type_reduced = {0, 0, 1, 0, 4, 4, 0, 1},
    .wake_type_all = {0xF1, 0xF1, 0xF1, 0xF1, 0xF1, 0xF1, 0xF1, 0xF1},
    .wake_type_chosen = {4, 4, 4, 4, 4, 4, 4, 4},
    .engine_off = {0xF0, 4, 4, 4, 4, 4, 4, 4},
    .asic_reduced = {0, 0xF2, 0xF2, 0xF2, 0, 0xF2, 0, 1},
};

// Drivers that follow the ASIC, by its level: while the core goes on, and while it stops.
constexpr struct {
    const char *driver;
    std::uint8_t core_goes_on, core_stops;
} asic_drivers[] = {
    {"nand", 0, 3}, {"intr", 0, 3}, {"gpio", 0, 2}, {"uart", 1, 2}, {"tick", 0, 3}, {"timr", 0, 2},
};

}  // namespace

int power_config(const power_config_t **power_config)
{
    DBG_ASSERT(NULL != power_config);
    *power_config = &board_config;
    return 0;
}

void power_config_driver_modes(const power_mode_vector &vector)
{
    std::uint8_t asic = vector[power_domain_asic];
    DBG_ASSERT_TEXT("0", asic >= pwr_mgr_reduced_power_e && asic <= pwr_mgr_off_e);
    pwr_mgr_set_driver_mode("eng_", pwr_mgr_off_e);
    for (const auto &[driver, core_goes_on, core_stops] : asic_drivers)
        pwr_mgr_set_driver_mode(driver,
                                asic == pwr_mgr_reduced_power_e ? core_goes_on : core_stops);
}
