#include "oem/brivan/common/wifi/wifi_setup.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t poll_ticks = 5;
constexpr unsigned radio_polls = 2400, connect_polls = 2400;  // two minutes each

template <typename Condition>
bool wait_until(unsigned polls, Condition condition)
{
    for (unsigned poll = 0; poll < polls; ++poll) {
        if (condition())
            return true;
        tx_thread_sleep(poll_ticks);
    }
    return condition();
}

wifi_setup_result check(const acl_wifi_setup_t &setup)
{
    auto ends = [](auto &field) { return field[sizeof field - 1] == 0; };
    // With WIFI_SEC_WPA_OR_WPA2 neither is used, but both have to end.
    bool has_wep_key = setup.sec_mode == WIFI_SEC_WEP || setup.sec_mode == WIFI_SEC_WPA_OR_WPA2;
    bool has_passphrase = setup.sec_mode >= WIFI_SEC_WPA;
    if (!ends(setup.ssid))
        return WIFI_SETUP_ERR_SSID;
    if (setup.sec_mode > WIFI_SEC_WPA_OR_WPA2)
        return WIFI_SETUP_ERR_SECURITY;
    if (has_passphrase && !ends(setup.wpa_passphrase))
        return WIFI_SETUP_ERR_PASSPHRASE;
    if (has_wep_key && !ends(setup.wep_key[0]))
        return WIFI_SETUP_ERR_WEP_KEY;
    if (setup.sec_mode != WIFI_SEC_WEP || setup.wep_key[0][0] == 0)
        return WIFI_SETUP_OK;
    return wifi_read_wep_key(setup.wep_key[0]).empty() ? WIFI_SETUP_ERR_WEP_KEY : WIFI_SETUP_OK;
}

void store(const acl_wifi_setup_t &setup)
{
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, setup.ssid);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_COMM_MODE, WIFI_INFRASTRUCTURE);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_SEC_MODE, setup.sec_mode);
    if (setup.sec_mode == WIFI_SEC_WEP) {
        std::string_view key = setup.wep_key[0];
        wifi_intf_set_var(WIFI_INTF_STA, WIFI_WEP_AUTH_MODE,
                          key.empty() ? WIFI_WEP_OPEN : WIFI_WEP_AUTO);
        wifi_intf_set_var(WIFI_INTF_STA, WIFI_WEP_KEY_LEN, static_cast<std::uint8_t>(key.size()));
        wifi_intf_set_var_wep_key(WIFI_INTF_STA, 0, key);
        wifi_intf_set_var_wep_cur_key(WIFI_INTF_STA, 0);
    } else if (setup.sec_mode >= WIFI_SEC_WPA && setup.sec_mode != WIFI_SEC_WPA_OR_WPA2) {
        wifi_intf_set_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE, setup.wpa_passphrase);
    }
}

wifi_setup_result wait_for_connection(std::uint8_t sec_mode)
{
    for (unsigned poll = 0; poll < connect_polls; ++poll) {
        tx_thread_sleep(poll_ticks);
        if (!wifi_config_station_is_applied())
            continue;  // what can be seen is about the old settings
        if (wifi_intf_get_sta_link_status() == Link_Connected)
            return WIFI_SETUP_OK;
        if (wifi_intf_get_sta_status() == WLAN_SSID_NO_FOUND)
            return WIFI_SETUP_ERR_NO_SUCH_SSID;
        if (sec_mode == WIFI_SEC_WEP && wifi_sta_get_bad_wep_key())
            return WIFI_SETUP_ERR_BAD_WEP_KEY;
        if (sec_mode >= WIFI_SEC_WPA && wifi_sta_get_bad_passphrase())
            return WIFI_SETUP_ERR_BAD_PASSPHRASE;
    }
    return WIFI_SETUP_ERR_TIMEOUT;
}

int run_test(int argc, char **argv)
{
    if (argc != 4 || std::string_view{argv[1]} != "setup")
        return CMD_USAGE_ERROR;
    acl_wifi_setup_t setup{.sec_mode = WIFI_SEC_WPA};
    // What is too long has no zero at its end, and is refused.
    std::copy_n(argv[2], std::min(std::strlen(argv[2]), sizeof setup.ssid), setup.ssid);
    std::copy_n(argv[3], std::min(std::strlen(argv[3]), sizeof setup.wpa_passphrase),
                setup.wpa_passphrase);
    return Wifi_sta_Setup(setup) == WIFI_SETUP_OK ? CMD_OK : CMD_ERROR;
}

}  // namespace

void wifi_oem_register_commands()
{
    cmd_register("wifi test", "Join a network as a USB host has the printer do it",
                 "setup [ssid] [password]", "", run_test);
}

wifi_setup_result Wifi_sta_Setup(const acl_wifi_setup_t &setup)
{
    if (wifi_intf_is_wps_running()) {
        dbg_printf("Cannot start USB config, WPS config is ongoing...\n");
        return WIFI_SETUP_ERR_WPS_RUNS;
    }
    if (wifi_setup_result error = check(setup); error != WIFI_SETUP_OK) {
        dbg_printf("WiFi_setup info is error(%d)\n", error);
        return error;
    }
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_IS_ENABLED, 1);
    wifi_radio_enable();
    wifi_radio_request_start();
    if (!wait_until(radio_polls, WlanIsRadioOn)) {
        dbg_printf("!!!!!!WiFi failed to start up\n");
        return WIFI_SETUP_ERR_RADIO;
    }

    dbg_printf("%s    Use new ssid: %s\n", __func__, setup.ssid);
    store(setup);
    startApplyStaTimer();
    wifi_setup_result result = wait_for_connection(setup.sec_mode);
    dbg_printf("\nWifi Setup Result: %s\n", result == WIFI_SETUP_OK ? "success" : "fail");
    return result;
}
