// wps_station.cpp: looks for a network whose registrar waits for somebody, and registers there.
#include <algorithm>
#include <optional>

#include "common/base/text/printable.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/station_network.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t pin_walk_s = 240;  // how long a registrar is looked for with a PIN
constexpr unsigned empty_rounds_before_trial = 10;
constexpr std::uint32_t trial_limit_s = 210;  // then the PIN is tried at no other network
constexpr unsigned patience_ms = 15'000, trial_patience_ms = 2'000;  // for a registrar's message
constexpr unsigned join_attempts = 5;
constexpr std::uint32_t join_pause_ticks = 10;
constexpr std::uint16_t no_password_id = 0xFFFF;

struct search {
    const wps_method &method;
    const char *ssid;  // null: any network's
    std::uint32_t start = tx_time_get();

    std::uint32_t seconds() const { return (tx_time_get() - start) / TX_TICKS_PER_SECOND; }
};
using networks = std::vector<w5j2_network>;

// --- which networks

byte_span wps_element(const w5j2_network &network)
{
    return wifi_read_elements(network.elements).wps;
}

wps_parse_attr wps_attributes(const w5j2_network &network)
{
    wps_parse_attr attributes;
    byte_span element = wps_element(network);
    if (element.size() <= wps_vendor_size ||
        wps_parse_msg(element.subspan(wps_vendor_size), attributes) != 0)
        return {};
    return attributes;
}

std::uint16_t wps_ie_get_password_id(const w5j2_network &network)
{
    wps_parse_attr attributes = wps_attributes(network);
    return attributes.has(WPS_DEV_PASSWORD_ID)
               ? static_cast<std::uint16_t>(attributes.number(WPS_DEV_PASSWORD_ID))
               : no_password_id;
}

// The networks that know Wi-Fi Protected Setup, the strongest first. The scan's probe requests tell
// their registrars who is looking for them.
networks wps_user_scan(const search &s)
{
    const w5j2_driver &driver = w5j2_current_driver();
    networks found;
    driver.set_wps_session(false);
    driver.set_assoc_element(
        wps_build_probe_request_ie(wps_party_defaults(), wps_device_uuid(), s.method.password_id));
    mutex_guard guard{wlan_scan_lock()};
    WlanSetUserScan(s.ssid, wps_user_abort);
    if (!wps_user_abort())
        WlanGetScanList(found);
    std::erase_if(found, [&](const w5j2_network &network) {
        return network.is_ad_hoc || wps_element(network).empty() ||
               (s.ssid && network.ssid != s.ssid);
    });
    std::ranges::sort(found, {}, &w5j2_network::signal_weakness);
    return found;
}

// Those whose registrars wait for somebody with this method.
networks wps_wlan_filter_scan_results(const search &s, networks found)
{
    std::erase_if(found, [&](const w5j2_network &network) {
        return wps_ie_get_password_id(network) != s.method.password_id;
    });
    WIFI_LOG(LOG_INFO, "\nScan Result : %lu entry in Scan List\n", found.size());
    return found;
}

// A router with several radios has one UUID.
bool are_of_one_router(const networks &found)
{
    if (found.size() == 1)
        return true;
    std::vector<wps_parse_attr> all;
    std::ranges::transform(found, std::back_inserter(all), wps_attributes);
    return std::ranges::all_of(all, [&](const wps_parse_attr &each) {
        byte_span uuid = each[WPS_UUID_E];
        return !uuid.empty() && std::ranges::equal(uuid, all.front()[WPS_UUID_E]);
    });
}

// --- joining

// The network is open for this, and lets only the registration pass.
bool join(const w5j2_network &network)
{
    const w5j2_driver &driver = w5j2_current_driver();
    for (unsigned i = 0; i < join_attempts && !wps_user_abort(); ++i) {
        WIFI_LOG(LOG_INFO, "\nConnecting ..... \n");
        WlanShimCDeauth();
        driver.set_assoc_element({});
        driver.set_wps_session(true);
        driver.set_assoc_element(wps_build_assoc_request_ie(wps_party_defaults()));
        WlanSetWAP(network.bssid);
        w5j2_station station{};
        driver.get_station(station);
        if (station.link_up && std::ranges::equal(station.bssid, network.bssid))
            return true;
        WIFI_LOG(LOG_INFO, "Connect to AP FAIL ! Retrying ..... \n");
        tx_thread_sleep(join_pause_ticks);
    }
    return false;
}

// Of the networks that the registrar has told, the printer takes the last one that it can hear.
const wps_credential &choose(const std::vector<wps_credential> &told)
{
    networks heard;
    if (told.size() > 1)
        WlanGetScanList(heard);
    auto is_heard = [&](const wps_credential &credential) {
        return std::ranges::find(heard, credential.ssid, &w5j2_network::ssid) != heard.end();
    };
    auto last = std::find_if(told.rbegin(), told.rend(), is_heard);
    return last == told.rend() ? told.front() : *last;
}

wps_exchange_end register_at(const w5j2_network &network, const wps_method &method,
                             unsigned patience)
{
    if (!join(network))
        return wps_exchange_end::unserved;
    w5j2_station station{};
    w5j2_current_driver().get_station(station);
    wps_session session{.device = &wps_party_defaults(),
                        .uuid = wps_device_uuid(),
                        .password = method.password,
                        .password_id = method.password_id,
                        .exchange = {}};
    std::ranges::copy(station.mac_addr, session.exchange.enrollee_mac.begin());
    wps_exchange_end end = wps_start_exchange(session, network.bssid, patience);
    if (end != wps_exchange_end::registered)
        return end;
    if (wps_store_network(choose(session.networks)) == 0)
        return end;
    WIFI_LOG(LOG_WARNING, "WPS received invalid data from the AP\n");
    return wps_exchange_end::refused;
}

// Old access points don't say that they have been told a PIN, so each is tried.
wps_exchange_end try_pin_everywhere(const search &s, const networks &found)
{
    for (const w5j2_network &network : found) {
        if (s.seconds() >= trial_limit_s || wps_user_abort())
            break;
        WIFI_LOG(LOG_INFO, "\nTry SSID = [%s]\n\n", str_printable(network.ssid).c_str());
        if (register_at(network, s.method, trial_patience_ms) == wps_exchange_end::registered)
            return wps_exchange_end::registered;
    }
    return wps_exchange_end::unserved;
}

// Otherwise each later scan would tell the registrars that the printer waits for them.
void forget_elements()
{
    // No element at all ends the WPS session. While that lasts, a WPS element would go into the
    // association requests.
    w5j2_current_driver().set_assoc_element({});
    // A WPS element without attributes, only with WIFI_VENDOR_WPS, removes the one in the probe
    // requests.
    constexpr std::uint8_t no_wps[] = {WIFI_ELEMENT_VENDOR, 4, 0x00, 0x50, 0xF2, 0x04};
    w5j2_current_driver().set_assoc_element(byte_span{no_wps});
}

wps_state_t find_registrar(search s)
{
    const std::uint32_t walk_s = s.method.is_button() ? wps_walk_time_s : pin_walk_s;
    wps_begin_walk(walk_s);
    unsigned empty_rounds = 0;
    std::optional<std::size_t> shown;  // how many networks the console has shown
    while (!wps_user_abort()) {
        if (wps_was_asked_again()) {
            WIFI_LOG(LOG_INFO, "Resetting PBC timer\n");
            s.start = tx_time_get();
            wps_begin_walk(walk_s);
        }
        if (s.seconds() >= walk_s) {
            WIFI_LOG(LOG_INFO, "\nExit program for PBC walk time expired.\n");
            return WPS_STATE_TIMEOUT;
        }
        networks all = wps_user_scan(s);
        networks waiting = wps_wlan_filter_scan_results(s, all);
        if (shown != waiting.size())
            wps_print_networks(waiting, s.method);
        shown = waiting.size();
        auto end = wps_exchange_end::unserved;
        if (!waiting.empty()) {
            if (s.method.is_button() && !are_of_one_router(waiting)) {
                WIFI_LOG(LOG_WARNING, "\nPBC Session Overlapped Detected !\n");
                return WPS_STATE_SESSION_OVERLAP;
            }
            wps_set_state(WPS_STATE_CONNECTING);
            end = register_at(waiting.front(), s.method, patience_ms);
            empty_rounds = 0;
        } else if (!s.method.is_button() && ++empty_rounds > empty_rounds_before_trial) {
            end = try_pin_everywhere(s, all);
            empty_rounds = 0;
        }
        if (end == wps_exchange_end::registered)
            return WPS_STATE_SUCCESS;
        if (end == wps_exchange_end::refused)
            return WPS_STATE_FAILURE;
    }
    return WPS_STATE_CANCEL;
}

}  // namespace

wps_state_t wps_enrollee_start(const wps_method &method, const char *ssid)
{
    WlanShimCDeauth();
    WlanDisableEncryption();
    WlanSetMode(WIFI_INFRASTRUCTURE);
    WIFI_LOG(LOG_INFO, "Start Active Scan ...\n");
    wps_state_t end = find_registrar({.method = method, .ssid = ssid});
    WlanShimCDeauth();
    forget_elements();
    return end;
}
