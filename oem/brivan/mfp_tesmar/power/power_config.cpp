// power_config.cpp: the board's rules for saving power, and who follows them.
#include "common/system/power/power_config.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"

namespace {

// Short names for the table.
constexpr std::uint8_t on = pwr_mgr_on_e, reduced = pwr_mgr_reduced_power_e,
                       lowest = pwr_mgr_lowest_power_e, off = pwr_mgr_off_e, any = power_mode_any,
                       to_off = power_mode_up_to_off, to_lowest = power_mode_up_to_lowest,
                       to_reduced = power_mode_up_to_reduced;

// The columns are the power domains: -, USB device, Ethernet, Wi-Fi, -, panel, -, ASIC.
constexpr power_config_t board_config = {
    .version = 1,
    .wake_type = PWR_WAKE_TYPE_REDUCED,
    .base = {off, any, any, any, any, any, lowest, lowest},
    .usb = {{any, lowest, any, any, any, any, any, any}, {any, off, any, any, any, any, any, any}},
    .ethernet = {{any, any, lowest, any, any, any, any, any},
                 {any, any, off, any, any, any, any, any}},
    .wifi = {{any, any, any, lowest, any, any, any, any}, {any, any, any, off, any, any, any, any}},
    .spare = {{any, any, any, any, lowest, any, any, any},
              {any, any, any, any, off, any, any, any}},
    .panel = {{any, any, any, any, any, lowest, any, any},
              {any, any, any, any, any, lowest, any, any}},
    .wake_type_other = {on, on, on, on, on, on, on, on},
    .wake_type_reduced = {on, on, reduced, on, any, any, on, reduced},
    .wake_type_all = {to_lowest, to_lowest, to_lowest, to_lowest, to_lowest, to_lowest, to_lowest,
                      to_lowest},
    .wake_type_chosen = {any, any, any, any, any, any, any, any},
    .engine_off = {to_off, any, any, any, any, any, any, any},
    .asic_reduced = {on, to_reduced, to_reduced, to_reduced, on, to_reduced, on, reduced},
};

// The levels of the drivers that follow the ASIC: while the core goes on, and while it stops.
constexpr struct {
    const char *driver;
    std::uint8_t core_goes_on, core_stops;
} asic_drivers[] = {
    {"nand", on, off},         {"intr", on, off}, {"gpio", on, lowest},
    {"uart", reduced, lowest}, {"tick", on, off}, {"timr", on, lowest},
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
