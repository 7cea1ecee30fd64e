#include "common/network/wifi/settings/wifi_settings.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/base/text/str.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_store.h"
#include "common/network/wifi/wifi_log.h"

std::array<stored_record<wifi_intf_info_t>, WIFI_INTF_NUM> wifi_store;

namespace {

constexpr std::uint32_t block_version = 4;

// --- the fields

struct number_field {
    std::uint8_t wifi_intf_info_t::*place;
    wifi_apply apply;
    bool switches_station;  // the station's observers are told that it is on, or off
};

constexpr number_field number_fields[] = {
    /* WIFI_IS_ENABLED */ {&wifi_intf_info_t::is_enabled, wifi_apply::yes, true},
    /* WIFI_SEC_MODE */ {&wifi_intf_info_t::sec_mode, wifi_apply::yes, false},
    /* WIFI_ENC_MODE */ {&wifi_intf_info_t::wpa_encr_mode, wifi_apply::yes, false},
    /* WIFI_WEP_AUTH_MODE */ {&wifi_intf_info_t::wep_auth_mode, wifi_apply::yes, false},
    /* WIFI_WEP_KEY_LEN */ {&wifi_intf_info_t::wep_key_len, wifi_apply::yes, false},
    /* WIFI_CHANNEL */ {&wifi_intf_info_t::channel, wifi_apply::no, false},
    /* WIFI_COMM_MODE */ {&wifi_intf_info_t::comm_mode, wifi_apply::yes, false},
    /* WIFI_WFD_ENABLED */ {&wifi_intf_info_t::wfd_enabled, wifi_apply::yes, true},
    /* WIFI_WPS_PIN_ENABLED */ {&wifi_intf_info_t::wps_pin_enabled, wifi_apply::yes, true},
    /* WIFI_ENABLED_BEFORE_LOW_POWER */
    {&wifi_intf_info_t::is_enabled_before_low_power, wifi_apply::no, false},
};

struct text_field {
    std::size_t offset, size;
};

constexpr text_field text_fields[] = {
    /* WIFI_SSID */ {offsetof(wifi_intf_info_t, ssid), sizeof wifi_intf_info_t::ssid},
    /* WIFI_SSID_PREFIX */
    {offsetof(wifi_intf_info_t, ssid_prefix), sizeof wifi_intf_info_t::ssid_prefix},
    /* WIFI_WPA_PASSPHRASE */
    {offsetof(wifi_intf_info_t, wpa_passphrase), sizeof wifi_intf_info_t::wpa_passphrase},
};

void store_text(char *field, std::size_t size, std::string_view text)
{
    std::memset(field, 0, size);
    std::copy_n(text.begin(), std::min(text.size(), size - 1), field);
}

// --- the stored blocks

std::uint8_t iface_of(std::uintptr_t record)
{
    return static_cast<std::uint8_t>(reinterpret_cast<stored_record<wifi_intf_info_t> *>(record) -
                                     wifi_store.data());
}

// The defaults keep the MAC address that is stored.
int wifi_intf_nvram_init_cb(nvram_init_type_t init_type, std::uint32_t, void *location,
                            std::uint32_t, std::uintptr_t record)
{
    std::uint8_t iface = iface_of(record);
    WIFI_LOG(LOG_INFO, "%s if id = %d\n", __func__, iface);
    plat_check_restore_pending(&init_type);
    if (init_type == NVRAM_OK)
        return wifi_store[iface].take(location);
    wifi_intf_info_t stored;
    std::memcpy(&stored, location, sizeof stored);
    return wifi_store[iface].put(wifi_intf_defaults(iface, stored.mac_addr), location);
}

void restore_states_before_low_power()
{
    if (!wifi_intf_get_var_saved_before_low_power())
        return;
    dbg_printf("\n%s   Restore all the settints on wifi which saved before enter lowpower\n",
               "wifi_intf_var_init");
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface)
        wifi_intf_set_var(iface, WIFI_IS_ENABLED, wifi_store[iface]->is_enabled_before_low_power);
    wifi_intf_set_var_saved_before_low_power(false);
}

}  // namespace

void wifi_intf_var_init()
{
    wifi_radio_settings_init();
    for (unsigned iface = 0; iface < WIFI_INTF_NUM; ++iface) {
        char label[] = {'W', 'I', 'F', static_cast<char>('0' + iface), 0};
        wifi_store[iface].open(label, block_version, wifi_intf_nvram_init_cb);
    }
    restore_states_before_low_power();
}

void wifi_intf_apply(std::uint8_t iface)
{
    static constexpr void (*wifi_intf_apply_hooks[])() = {
        startApplyStaTimer, startApplyUapTimer, startApplyWfdTimer, startApplyUapPri0Timer};
    wifi_intf_apply_hooks[iface]();
}

wifi_intf_info_t wifi_intf_get_info(std::uint8_t iface)
{
    return iface < WIFI_INTF_NUM ? *wifi_store[iface] : wifi_intf_info_t{};
}

std::uint8_t wifi_intf_get_var(std::uint8_t iface, wifi_number number)
{
    return wifi_intf_get_info(iface).*number_fields[number].place;
}

void wifi_intf_set_var(std::uint8_t iface, wifi_number number, std::uint8_t value)
{
    const number_field &field = number_fields[number];
    wifi_intf_change(iface, field.apply,
                     [&](wifi_intf_info_t &info) { info.*field.place = value; });
    if (!field.switches_station || iface != WIFI_INTF_STA)
        return;
    wifi_intf_sta_notify(value ? WIFI_STA_EVENT_ENABLED : WIFI_STA_EVENT_DISABLED);
    if (!value)
        wifi_sta_set(WLAN_INACTIVE);
}

std::string wifi_intf_get_text(std::uint8_t iface, wifi_text text)
{
    wifi_intf_info_t info = wifi_intf_get_info(iface);
    const auto *field = reinterpret_cast<const char *>(&info) + text_fields[text].offset;
    return {field, strnlen(field, text_fields[text].size)};
}

std::string wifi_network_name(std::string_view prefix, std::string_view ssid)
{
    return std::string{prefix}.append(ssid).substr(0, wifi_max_ssid);
}

void wifi_intf_set_text(std::uint8_t iface, wifi_text text, std::string_view value)
{
    wifi_intf_change(iface, wifi_apply::yes, [=](wifi_intf_info_t &info) {
        auto [offset, size] = text_fields[text];
        store_text(reinterpret_cast<char *>(&info) + offset, size, value);
    });
}

void wifi_intf_set_passphrase(std::uint8_t iface, std::string_view passphrase)
{
    wifi_intf_set_text(iface, WIFI_WPA_PASSPHRASE, passphrase);
    if (passphrase.empty())
        wifi_intf_set_var(iface, WIFI_SEC_MODE, WIFI_SEC_OPEN);
    else if (wifi_intf_get_var(iface, WIFI_SEC_MODE) != WIFI_SEC_WPA)
        wifi_intf_set_var(iface, WIFI_SEC_MODE, WIFI_SEC_WPA2);
}

int wifi_intf_set_var_wep_key(std::uint8_t iface, std::uint8_t index, std::string_view key)
{
    if (index >= wifi_wep_keys)
        return WIFI_VAR_ERROR;
    wifi_intf_change(iface, wifi_apply::yes, [=](wifi_intf_info_t &info) {
        store_text(info.wep_key[index], sizeof info.wep_key[index], key);
    });
    return 0;
}

int wifi_intf_set_var_wep_cur_key(std::uint8_t iface, std::uint8_t index)
{
    if (index >= wifi_wep_keys)
        return WIFI_VAR_ERROR;
    wifi_intf_change(iface, wifi_apply::yes,
                     [=](wifi_intf_info_t &info) { info.wep_cur_key = index; });
    return 0;
}

// The module tells its address itself, so there is nothing to apply.
void wifi_intf_set_var_mac_addr(std::uint8_t iface, const std::uint8_t *six_bytes)
{
    wifi_intf_change(iface, wifi_apply::no, [=](wifi_intf_info_t &info) {
        std::copy_n(six_bytes, sizeof info.mac_addr, info.mac_addr);
    });
}

void wifi_intf_set_var_ed_mac(std::uint8_t iface, std::uint8_t lower, std::uint8_t upper)
{
    wifi_intf_change(iface, wifi_apply::yes, [=](wifi_intf_info_t &info) {
        info.ed_mac_lower = lower;
        info.ed_mac_upper = upper;
    });
}

void wifi_intf_set_found_network(std::string_view wanted, const char *ssid, std::uint8_t sec_mode)
{
    wifi_intf_change(WIFI_INTF_STA, wifi_apply::no, [=](wifi_intf_info_t &info) {
        if (info.ssid != wanted)
            return;
        store_text(info.ssid, wifi_max_ssid + 1, ssid);
        bool is_wpa = sec_mode == WIFI_SEC_WPA || sec_mode == WIFI_SEC_WPA2;
        bool had_wpa = info.sec_mode >= WIFI_SEC_WPA;
        if (is_wpa || (!had_wpa && sec_mode <= WIFI_SEC_WEP))
            info.sec_mode = sec_mode;
    });
}
