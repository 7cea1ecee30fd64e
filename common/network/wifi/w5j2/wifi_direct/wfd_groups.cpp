// wfd_groups.cpp: groups come as records:
//
//     index (1) | role (1): 1 owner | BSSID (6) | device (6) | length (1), name | length (1), key
//     | number of peers (1), their addresses (6 each)
//
// The module's record of a client ends before the number of peers.
#include "common/network/wifi/w5j2/wifi_direct/wfd_groups.h"

#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_parts.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint16_t group_tlv = 0x0188;
constexpr char group_tlv_name[] = "Persistent group information";  // for the log
constexpr std::uint8_t owner_role = 1;

void write_group(byte_writer &out, std::uint8_t index, const wfd_group &group)
{
    out.u8(index);
    out.u8(group.is_owner ? owner_role : 0);
    out.bytes(group.bssid);
    out.bytes(group.device_id);
    out.u8(static_cast<std::uint8_t>(group.ssid.size()));
    out.text(group.ssid);
    out.u8(static_cast<std::uint8_t>(group.key.size()));
    out.bytes(group.key);
    out.u8(static_cast<std::uint8_t>(group.peers.size()));
    for (const wifi_address &peer : group.peers)
        out.bytes(peer);
}

wfd_group read_group(byte_reader &in)
{
    wfd_group group;
    group.is_owner = in.u8() == owner_role;
    group.bssid = wifi_read_address(in);
    group.device_id = wifi_read_address(in);
    group.ssid = in.text(in.u8());
    byte_span key = in.bytes(in.u8());
    group.key.assign(key.begin(), key.end());
    for (unsigned peers = group.is_owner ? in.u8() : 0; peers > 0 && !in.failed(); --peers)
        group.peers.push_back(wifi_read_address(in));
    return group;
}

// The key stays out of the log.
void log_group(std::uint8_t index, const wfd_group &group)
{
    const wifi_address &id = group.bssid;
    WIFI_LOG(LOG_INFO,
             "Index = [%d] Role = %s SSID = %s GroupBssId - "
             "%02x:%02x:%02x:%02x:%02x:%02x, %d peers\n",
             index, group.is_owner ? "Group owner" : "Client", group.ssid.c_str(), id[0], id[1],
             id[2], id[3], id[4], id[5], group.peers.size());
}

}  // namespace

int wifidirect_set_persistent_group(std::uint8_t index, const wfd_group &group)
{
    std::vector<std::uint8_t> value(1024);
    byte_writer out{value};
    write_group(out, index, group);
    if (out.failed() || !wfd_exchange_parameter(WFD_SET, group_tlv, out.written(), group_tlv_name))
        return -1;
    WIFI_LOG(LOG_INFO, "Setting persistent group information successful!\n");
    return 0;
}

int wifidirect_get_persistent_group(std::uint8_t index, wfd_group &group)
{
    auto value = wfd_exchange_parameter(WFD_GET, group_tlv, {&index, 1}, group_tlv_name);
    if (!value)
        return -1;
    if (value->empty())
        WIFI_LOG(LOG_INFO, "Persistent group information is empty.\n");
    for (byte_reader in{*value}; in.left() > 0;) {
        std::uint8_t found = in.u8();
        wfd_group each = read_group(in);
        if (in.failed() || found != index)
            continue;
        log_group(index, each);
        group = std::move(each);
    }
    return 0;
}

int wifidirect_invoke_persistent_group(std::uint8_t index)
{
    constexpr std::uint8_t groups = 4;
    if (index >= groups && index != wfd_cancel_group) {
        WIFI_LOG(LOG_ERR, "ERR:Invalid index!\n");
        return -1;
    }
    const char *order = index == wfd_cancel_group ? "cancel" : "invoke";
    if (!wfd_exchange_parameter(WFD_SET, group_tlv, {&index, 1}, group_tlv_name)) {
        WIFI_LOG(LOG_ERR, "ERR:Persistent group %s failed!\n", order);
        return -1;
    }
    WIFI_LOG(LOG_INFO, "Persistent group %s successful!\n", order);
    return 0;
}
