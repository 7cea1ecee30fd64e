// wifi_oids.cpp: the Wi-Fi settings and states as OIDs. Index 0 is the station, 1 the printer's own
// network.
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_link_stats.h"
#include "common/network/wifi/settings/network_names.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::uint32_t interfaces = 2;

bool is_in_use(std::uint32_t iface)
{
    return iface == WIFI_INTF_STA && connmgr_get_current_port() == port_wifi;
}

template <wifi_number number>
int get_number(oid_t, std::uint32_t iface, oid_reply &reply)
{
    return reply.put(std::uint32_t{wifi_intf_get_var(static_cast<std::uint8_t>(iface), number)});
}

template <wifi_number number>
int set_number(oid_t, std::uint32_t iface, const oid_value &value)
{
    if (is_in_use(iface))
        return wifi_is_in_use;
    wifi_intf_set_var(static_cast<std::uint8_t>(iface), number,
                      static_cast<std::uint8_t>(value.number));
    return 0;
}

template <std::uint32_t largest>
int test_number(oid_t, std::uint32_t, const oid_value &value)
{
    return value.number <= largest ? 0 : OID_ERROR;
}

template <wifi_text text>
int get_text(oid_t, std::uint32_t iface, oid_reply &reply)
{
    return reply.put(std::string_view{wifi_intf_get_text(static_cast<std::uint8_t>(iface), text)});
}

// In UTF-8, as a browser shows it and sends it back.
int get_ssid(oid_t, std::uint32_t iface, oid_reply &reply)
{
    std::string ssid = wifi_intf_get_text(static_cast<std::uint8_t>(iface), WIFI_SSID);
    return reply.put(std::string_view{wifi_ssid_convert_charset(std::move(ssid))});
}

int set_passphrase(oid_t, std::uint32_t iface, const oid_value &value)
{
    if (is_in_use(iface))
        return wifi_is_in_use;
    wifi_intf_set_passphrase(static_cast<std::uint8_t>(iface), value.text);
    return 0;
}

template <wifi_text text>
int set_text(oid_t, std::uint32_t iface, const oid_value &value)
{
    if (is_in_use(iface))
        return wifi_is_in_use;
    wifi_intf_set_text(static_cast<std::uint8_t>(iface), text, value.text);
    return 0;
}

// The station's network may have a Chinese name that is too long for an SSID in UTF-8, if it fits
// in GBK: the station looks for both (see network_names.h).
int test_ssid(oid_t, std::uint32_t iface, const oid_value &value)
{
    const std::string ssid = value.text;
    bool fits =
        ssid.size() <= wifi_max_ssid || (iface == WIFI_INTF_STA && ssid.size() < wifi_ssid_field &&
                                         wifi_ssid_convert_for_match(ssid).size() <= wifi_max_ssid);
    return fits ? 0 : OID_TOO_LONG;
}

// Empty where the network is open.
int test_passphrase(oid_t, std::uint32_t, const oid_value &value)
{
    return value.text[0] == '\0' || wifi_is_passphrase(value.text) ? 0 : OID_ERROR;
}

// Empty while the station isn't connected.
int get_bssid(oid_t, std::uint32_t, oid_reply &reply)
{
    std::uint8_t mac[6];
    if (wifi_get_connected_bssid(mac) != 0)
        return reply.put(std::string_view{});
    char text[18];
    dbg_snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", mac[0], mac[1], mac[2], mac[3],
                 mac[4], mac[5]);
    return reply.put(std::string_view{text});
}

int get_radio(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{wifi_intf_get_var_hw_enable()});
}

int set_radio(oid_t, std::uint32_t, const oid_value &value)
{
    if (is_in_use(WIFI_INTF_STA))
        return wifi_is_in_use;
    wifi_intf_set_var_hw_enable(value.number != 0);
    return 0;
}

int get_stats(oid_t oid, std::uint32_t, oid_reply &reply)
{
    const net_wlan_stats_t &stats = net_wlan_get_stats();
    return reply.put(oid == OID_WIFI_INTF_DOWNLINK_COUNT ? stats.down_count
                                                         : std::uint32_t{stats.is_up});
}

constexpr oid_callback_entry_t entries[] = {
    {OID_WIFI_INTF_ENABLED, get_number<WIFI_IS_ENABLED>, set_number<WIFI_IS_ENABLED>,
     test_number<1>, interfaces},
    {OID_WIFI_INTF_SSID, get_ssid, set_text<WIFI_SSID>, test_ssid, interfaces},
    {OID_WIFI_INTF_SSID_PREFIX, get_text<WIFI_SSID_PREFIX>, set_text<WIFI_SSID_PREFIX>, test_ssid,
     interfaces},
    {OID_WIFI_INTF_SEC_MODE, get_number<WIFI_SEC_MODE>, set_number<WIFI_SEC_MODE>,
     test_number<WIFI_SEC_WPA2>, interfaces},
    {OID_WIFI_INTF_WPA_PASSPHRASE, get_text<WIFI_WPA_PASSPHRASE>, set_passphrase, test_passphrase,
     interfaces},
    {OID_WIFI_INTF_BSSID, get_bssid},
    {OID_WIFI_INFT_HW_ENABLED, get_radio, set_radio, test_number<1>},
    {OID_WIFI_INTF_DOWNLINK_COUNT, get_stats},
    {OID_WIFI_INTF_WLAN_STATUS, get_stats},
};

}  // namespace

void wifi_oids_init()
{
    oid_register(entries);
}
