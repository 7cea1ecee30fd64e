#include "common/network/wifi/w5j2/control/w5j2_control.h"

#include <algorithm>
#include <utility>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/control/w5j2_events.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr int tx_power_dbm = 14;

const w5j2_driver *driver;
bool is_leaving = false;

w5j2_station station_state()
{
    w5j2_station state{};
    driver->get_station(state);
    return state;
}

bool wlan_sta_has_link(std::uint8_t vif)
{
    w5j2_station state = station_state();
    return vif == WIFI_INTF_STA && state.link_up && (!state.is_ad_hoc || state.ibss_peer_seen);
}

int get_mac_addr(std::uint8_t vif, std::uint8_t *six_bytes)
{
    driver->get_mac_addr(vif, six_bytes);
    return 0;
}

int get_bssid(std::uint8_t *six_bytes)
{
    w5j2_station state = station_state();
    if (!state.link_up)
        return -1;
    std::ranges::copy(state.bssid, six_bytes);
    return 0;
}

int get_signal(std::int32_t *dbm)
{
    *dbm = 0;
    return station_state().link_up ? WlanGetSignal(dbm) : -1;
}

int get_rate(std::uint32_t *bits_per_second)
{
    int rate = WlanGetRate();
    *bits_per_second = static_cast<std::uint32_t>(std::max(rate, 0));
    return rate < 0 ? -1 : 0;
}

int get_stations(wifi_uap_station_list *list)
{
    return w5j2_command(uap_interface, station_list_command, 0, list, sizeof *list) < 0 ? -1 : 0;
}

constexpr wifi_chip make_chip()
{
    wifi_chip chip{};
    chip.apply_station = wConfigApplyStaSettings;
    chip.apply_access_point = wConfigApplyUapSettings;
    chip.get_mac_addr = get_mac_addr;
    chip.scan = w5j2_scan;
    chip.finds_ad_hoc = w5j2_finds_ad_hoc;
    chip.can_send = [](std::uint8_t) { return true; };
    chip.is_busy = [](std::uint8_t vif) { return driver->has_queued_frames(vif); };
    chip.send = [](std::uint8_t vif, std::uint8_t *frame, int length, void *context) {
        return driver->send(vif, frame, length, context);
    };
    chip.run = [] { driver->run_main_loop(); };
    chip.set_multicast = [](std::uint8_t vif, const std::uint8_t *addresses, unsigned count) {
        return driver->set_multicast(vif, addresses, count);
    };
    chip.is_connected = wlan_sta_has_link;
    chip.get_bssid = get_bssid;
    chip.get_signal = get_signal;
    chip.get_rate = get_rate;
    chip.get_stations = get_stations;
    chip.start_wps = [](std::uint8_t vif, const char *ssid, const char *pin) {
        return driver->run_wps(vif, ssid, pin);
    };
    chip.forget = [] { is_leaving = true; };
    chip.get_version = WlanGetFwVersion;
    chip.read_register = WlanReadRegister;
    chip.write_register = WlanWriteRegister;
    chip.get_tx_power = WlanGetTxPower;
    chip.set_tx_power = WlanSetTxPower;
    chip.get_power_limits = WlanGetTxPwrlimitCfg;
    chip.set_power_limits = WlanSetTxPwrlimitCfg;
    chip.set_custom_ie = wifi_intf_set_custom_ie;
    chip.get_custom_ie = wifi_intf_get_custom_ie;
    return chip;
}
constexpr wifi_chip chip = make_chip();

// The region is only logged. The driver always gets the one that allows all channels of 2.4 GHz.
void wConfigInit()
{
    WIFI_LOG(LOG_INFO, "WLAN: ==> wConfigInit\n");
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    WlanEnableEdMAC(info.ed_mac_lower, info.ed_mac_upper);
    constexpr int fixed = 1, radio_stays_on = 0;
    WlanSetTxPower(tx_power_dbm, fixed, radio_stays_on);
    WIFI_LOG(LOG_INFO, "Set the REGION CODE 0x%X\n", wifi_intf_get_var_locale());
    WlanSetRegion(wifi_region_japan);
    WlanSetWwsConfig(wifi_intf_get_var_wws());
    WlanSetTxAntenna();
    WIFI_LOG(LOG_INFO, "Disable 802.11d\n");
    driver->switch_off_802_11d();
    WIFI_LOG(LOG_INFO, "WLAN: <== wConfigInit\n");
}

}  // namespace

const w5j2_driver &w5j2_current_driver()
{
    return *driver;
}

bool w5j2_is_leaving()
{
    return is_leaving;
}

void w5j2_control_start(const w5j2_driver &started)
{
    driver = &started;
    is_leaving = false;
    dlanevent_init();
    wConfigInit();
    wifi_chip_attach(chip);
}

// The driver's record stays, so that a call on its way fails and doesn't crash.
void w5j2_control_stop()
{
    wifi_chip_detach();
    // The supplicant would join its network when the module comes back, whatever the settings say
    // then.
    driver->configure_supplicant({});
}
