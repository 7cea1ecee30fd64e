// wifi_radio_settings.cpp: the settings of the radio as a whole, the region, and what is known of
// the networks around.
#include <algorithm>
#include <cctype>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_store.h"
#include "common/system/platform/platform.h"
#include "kits/board/entropy.h"

namespace {

constexpr std::uint32_t block_version = 5;

struct __attribute__((packed)) antenna_setting {
    std::uint8_t flag;
    std::uint8_t pad;
    std::uint16_t value;
};

struct __attribute__((packed)) wifi_hw_info_t {
    std::uint8_t hw_enabled = 1;
    // Nobody reads these three.
    std::uint8_t hw_flag1 = 0;
    antenna_setting antenna_a{.flag = 1, .pad = 0, .value = 0xFFFF};
    antenna_setting antenna_b{.flag = 0, .pad = 0, .value = 0xFFFF};
    std::uint8_t saved_before_low_power = 0;
    std::uint8_t pad = 0;
};
static_assert(sizeof(wifi_hw_info_t) == 12);

stored_record<wifi_hw_info_t> radio;

struct {
    tx_mutex lock;  // for `found`
    scan_info found{};
    bool scanning = false;
    bool ssid_exists = false;
} wifi_misc_vars;

bool is_region(std::uint8_t code)
{
    return std::ranges::count(wifi_region_codes, code) > 0;
}

std::uint8_t stored_region()
{
    std::uint8_t code;
    plat_get_wifi_region(&code);
    return code;
}

}  // namespace

void wifi_radio_settings_init()
{
    tx_mutex_create(wifi_misc_vars.lock, "wlanScanVar", true);
    radio.open("WIFH", block_version);
}

bool wifi_intf_get_var_hw_enable()
{
    return radio->hw_enabled != 0;
}

void wifi_intf_set_var_hw_enable(bool on)
{
    radio.change([=](wifi_hw_info_t &info) { info.hw_enabled = on; });
    wConfigHwSettingChanged();
}

bool wifi_intf_get_var_saved_before_low_power()
{
    return radio->saved_before_low_power != 0;
}

void wifi_intf_set_var_saved_before_low_power(bool saved)
{
    radio.change([=](wifi_hw_info_t &info) { info.saved_before_low_power = saved; });
}

void wifi_intf_hw_var_restore_defaults(std::uint8_t group)
{
    static constexpr wifi_hw_info_t defaults;
    static constexpr void (*groups[])(wifi_hw_info_t &) = {
        [](wifi_hw_info_t &info) { info.hw_enabled = defaults.hw_enabled; },
        [](wifi_hw_info_t &info) { info.hw_flag1 = defaults.hw_flag1; },
        [](wifi_hw_info_t &info) { info.antenna_a = defaults.antenna_a; },
        [](wifi_hw_info_t &info) { info.antenna_b = defaults.antenna_b; },
        [](wifi_hw_info_t &info) { info.saved_before_low_power = defaults.saved_before_low_power; },
    };
    radio.change([=](wifi_hw_info_t &info) {
        if (group == wifi_all_hw_groups)
            info = defaults;
        else if (group < std::size(groups))
            groups[group](info);
    });
    wifi_oem_hw_defaults_hook(group);
}

// --- the region is part of the machine's identity

std::uint8_t wifi_intf_get_var_locale()
{
    return is_region(stored_region()) ? stored_region() : wifi_region_us;
}

int wifi_intf_set_var_locale(std::uint8_t region)
{
    if (!is_region(region))
        return WIFI_VAR_ERROR;
    plat_set_wifi_region(&region);
    wConfigHwSettingChanged();
    return 0;
}

bool wifi_intf_get_var_wws()
{
    std::uint8_t is_safe;
    plat_get_wifi_wws(&is_safe);
    return is_safe != 0 || !is_region(stored_region());
}

void wifi_intf_set_var_wws(bool world_wide_safe)
{
    std::uint8_t value = world_wide_safe;
    plat_set_wifi_wws(&value);
    wConfigHwSettingChanged();
}

// --- the networks around

void wifi_intf_get_var_scan_info(scan_info *found)
{
    mutex_guard guard{wifi_misc_vars.lock};
    *found = wifi_misc_vars.found;
}

void wifi_intf_set_var_scan_info(const scan_info &found)
{
    mutex_guard guard{wifi_misc_vars.lock};
    wifi_misc_vars.found = found;
}

bool wifi_intf_get_scan_state()
{
    return wifi_misc_vars.scanning;
}

void wifi_intf_set_scan_state(bool scanning)
{
    wifi_misc_vars.scanning = scanning;
}

bool is_ssid_exist_wifi()
{
    return wifi_misc_vars.ssid_exists;
}

void set_ssid_exist_wifi(bool exists)
{
    wifi_misc_vars.ssid_exists = exists;
}

void wifi_intf_random_alnum(char *buffer, std::size_t size)
{
    for (std::size_t i = 0; i + 1 < size;) {
        auto c = static_cast<unsigned char>(board_random_word());
        if (c < 0x80 && std::isalnum(c))
            buffer[i++] = static_cast<char>(c);
    }
    buffer[size - 1] = 0;
}
