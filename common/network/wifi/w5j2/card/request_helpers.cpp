// request_helpers.cpp: the usual requests.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/station/regions.h"

namespace {

// Sends a set request whose only value is a record.
template <typename Record>
int send_record(dlan_interface &iface, wlan_request sub_id, const Record &record)
{
    dlan_request_rec request{sub_id, DLAN_SET};
    request.write(record);
    return wosl_request_ioctl(iface, request);
}

int send_in_range(dlan_interface &iface, wlan_request sub_id, std::uint32_t value,
                  std::uint32_t least, std::uint32_t most)
{
    return value < least || value > most ? DLAN_FAILED : wosl_set_value(iface, sub_id, value);
}

}  // namespace

// --- the network

int wosl_req_find_bss(dlan_interface &iface, dlan_network &network)
{
    dlan_request_rec request{WLAN_REQ_BSS_FIND, DLAN_GET};
    request.write(network);
    int status = wosl_request_ioctl(iface, request);
    network = request.read<dlan_network>();
    return status;
}

int wosl_req_bss_start(dlan_interface &iface, const dlan_network &network)
{
    return send_record(iface, WLAN_REQ_BSS_START, network);
}

int wosl_req_disconnect(dlan_interface &iface, const wifi_address &peer)
{
    int status = send_record(iface, WLAN_REQ_BSS_STOP, peer);
    iface.reassoc_required = false;
    return status;
}

int wosl_req_bss_info(dlan_interface &iface, dlan_connection_info &info)
{
    dlan_request_rec request{WLAN_REQ_BSS_INFO, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    if (status == DLAN_DONE)
        info = request.read<dlan_connection_info>();
    return status;
}

int wosl_adhoc_channel_change(dlan_interface &iface, std::uint32_t channel)
{
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != DLAN_DONE)
        return DLAN_FAILED;
    if (info.net_mode == WLAN_INFRASTRUCTURE)
        return DLAN_DONE;
    std::uint32_t current;
    if (wosl_get_value(iface, WLAN_REQ_ADHOC_CHANNEL, current) != DLAN_DONE)
        return DLAN_FAILED;
    if (current == channel || !info.media_connected)
        return DLAN_DONE;
    bool has_moved = wosl_req_disconnect(iface) == DLAN_DONE &&
                     wosl_req_scan(iface, &info.ssid) == DLAN_DONE &&
                     wosl_req_bss_start(iface, {.ssid = info.ssid}) == DLAN_DONE;
    return has_moved ? DLAN_DONE : DLAN_FAILED;
}

int wosl_req_renew_wep_keys(dlan_interface &iface)
{
    return send_record(iface, WLAN_REQ_KEY,
                       dlan_key{.index = dlan_current_wep_key, .make_current = 1});
}

// --- the interface

int wosl_req_mac_address(dlan_interface &iface)
{
    return send_record(iface, WLAN_REQ_MAC_ADDRESS, iface.mac_addr);
}

void wosl_req_multicast_list(dlan_interface &iface)
{
    using namespace dlan_multicast_list;
    auto request = std::make_unique<dlan_request_rec>(WLAN_REQ_MULTICAST_LIST, DLAN_SET);
    if (iface.is_promiscuous) {
        request->set(mode_at, DLAN_ALL_FRAMES);
    } else if (iface.wants_all_multicast || iface.multicast.size() > dlan_most_groups) {
        request->set(mode_at, DLAN_ALL_GROUPS);
    } else {
        request->set(mode_at, DLAN_LISTED_GROUPS);
        request->set(count_at, static_cast<std::uint32_t>(iface.multicast.size()));
        for (std::size_t at = addresses_at; const wifi_address &address : iface.multicast) {
            request->write(address, at);
            at += address.size();
        }
    }
    wosl_post_request(iface, std::move(request));
}

int wosl_req_fw_info(dlan_interface &iface)
{
    dlan_request_rec request{WLAN_REQ_FW_INFO, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    if (status == DLAN_DONE)
        iface.mac_addr = request.read<wifi_address>(dlan_fw_info::address_at);
    return status;
}

int wosl_req_signal(dlan_interface &iface, dlan_signal &signal)
{
    dlan_request_rec request{WLAN_REQ_SIGNAL, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    signal = request.read<dlan_signal>(dlan_signal_at);
    return status;
}

int wosl_req_generic_ie(dlan_interface &iface, byte_span element)
{
    using namespace dlan_generic_ie;
    constexpr std::size_t longest = 256;
    if (element.size() > longest)
        return DLAN_FAILED;
    dlan_request_rec request{WLAN_REQ_GENERIC_IE, DLAN_SET};
    request.set(length_at, static_cast<std::uint32_t>(element.size()));
    std::ranges::copy(element, request.bytes(bytes_at, element.size()).begin());
    return wosl_request_ioctl(iface, request);
}

int wosl_req_region(dlan_interface &iface, std::string_view country)
{
    // With a single letter, the first country that begins with it is taken.
    constexpr struct {
        std::string_view country;
        std::uint32_t region;
    } regions[] = {
        {"US", wifi_region_us},     {"CA", wifi_region_canada}, {"SG", wifi_region_us},
        {"EU", wifi_region_europe}, {"AU", wifi_region_europe}, {"KR", wifi_region_europe},
        {"FR", wifi_region_france}, {"CN", wifi_region_china},  {"JP", wifi_region_japan}};
    auto known = std::ranges::find_if(
        regions, [=](auto &entry) { return entry.country.starts_with(country); });
    return wosl_set_value(iface, WLAN_REQ_REGION,
                          (known == std::end(regions) ? regions[0] : *known).region);
}

int wosl_req_retry_limit(dlan_interface &iface, std::uint32_t limit)
{
    return send_in_range(iface, WLAN_REQ_RETRY_LIMIT, limit, 0, dlan_most_retries);
}

int wosl_req_rts_threshold(dlan_interface &iface, std::uint32_t bytes)
{
    return send_in_range(iface, WLAN_REQ_RTS_THRESHOLD, bytes, 0, dlan_largest_rts);
}

int wosl_req_frag_threshold(dlan_interface &iface, std::uint32_t bytes)
{
    return send_in_range(iface, WLAN_REQ_FRAG_THRESHOLD, bytes, dlan_smallest_fragment,
                         dlan_largest_fragment);
}

// --- commands that a user has made

namespace {

constexpr std::size_t longest_command = 2048;

// The answer replaces the command, where the user's buffer has room for `room` bytes. Stores its
// length. Returns 0 or -EFAULT.
int run_user_command(dlan_interface &iface, std::uint8_t *command, std::size_t length,
                     std::size_t room, std::size_t &answered)
{
    dlan_request_rec request{WLAN_REQ_HOST_COMMAND, DLAN_SET};
    request.set(dlan_whole_length_at, static_cast<std::uint32_t>(length));
    std::copy_n(command, length, request.bytes(dlan_whole_bytes_at, length).begin());
    if (wosl_request_ioctl(iface, request) != DLAN_DONE)
        return -EFAULT;
    answered = request.get(dlan_whole_length_at);
    if (answered > room)
        return -EFAULT;
    std::ranges::copy(request.bytes(dlan_whole_bytes_at, answered), command);
    return 0;
}

// As the command's header has it: see ../commands/commands.h.
std::size_t length_of(const std::uint8_t *command)
{
    return command[2] | static_cast<std::size_t>(command[3]) << 8;
}

}  // namespace

int wosl_req_host_cmd(dlan_interface &iface, wireless_request &request)
{
    auto *command = static_cast<std::uint8_t *>(request.data.pointer);
    if (!command || length_of(command) == 0 || length_of(command) > longest_command)
        return -EINVAL;
    std::size_t answered = 0;
    int result = run_user_command(iface, command, length_of(command), longest_command, answered);
    if (result == 0)
        request.data.length = static_cast<std::uint16_t>(answered);
    return result;
}

int wosl_req_uap_host_cmd(dlan_interface &iface, wireless_request &request)
{
    auto *buffer = static_cast<std::uint8_t *>(request.data.pointer);
    if (!buffer)
        return -EFAULT;
    std::uint32_t room;
    std::memcpy(&room, buffer, sizeof room);
    std::uint8_t *command = buffer + sizeof room;
    if (length_of(command) > longest_command)
        return -EINVAL;
    std::size_t answered = 0;
    return run_user_command(iface, command, length_of(command), room, answered);
}

int wosl_req_custom_ie(dlan_interface &iface, wireless_request &request)
{
    if (!request.data.pointer)
        return -EFAULT;
    custom_ie_list list;
    std::memcpy(&list, request.data.pointer, sizeof list);
    bool is_get = list.list_length == 0 || list.list_length == sizeof list.entries[0].index;
    dlan_request_rec elements{WLAN_REQ_CUSTOM_IE, is_get ? DLAN_GET : DLAN_SET};
    elements.write(list);
    int status = wosl_request_ioctl(iface, elements);
    if (elements.result == DLAN_ELEMENT_REFUSED)
        return dlan_no_free_slot;
    if (status != DLAN_DONE)
        return -EFAULT;
    if (is_get) {
        list = elements.read<custom_ie_list>();
        std::memcpy(request.data.pointer, &list, sizeof list);
    }
    return 0;
}

int wosl_req_mgmt_ie(dlan_interface &iface, std::uint16_t frame_mask, byte_span element)
{
    custom_ie_list list{.tlv_type = DLAN_CUSTOM_IE_TYPE};
    custom_ie_entry &entry = list.entries[0];
    if (element.size() > sizeof entry.ie_bytes)
        return -EINVAL;
    entry.index = CUSTOM_IE_AUTO_INDEX;
    entry.frame_mask = frame_mask;
    entry.ie_length = static_cast<std::uint16_t>(element.size());
    std::ranges::copy(element, entry.ie_bytes);
    list.list_length = static_cast<std::uint16_t>(DLAN_CUSTOM_IE_HDR_SIZE + element.size());
    return send_record(iface, WLAN_REQ_CUSTOM_IE, list) == DLAN_DONE ? 0 : -EFAULT;
}

int wosl_req_version_text(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t text_at = 8, longest_text = 128;
    auto *buffer = static_cast<char *>(request.data.pointer);
    std::int32_t index = request.data.length;
    if (request.data.flags != 0)
        std::memcpy(&index, buffer, sizeof index);
    if (index < 0)
        return -EINVAL;
    dlan_request_rec version{WLAN_REQ_VERSION_TEXT, DLAN_GET};
    version.set(dlan_first_value, static_cast<std::uint32_t>(index));
    if (wosl_request_ioctl(iface, version) != DLAN_DONE)
        return -EFAULT;
    std::span<std::uint8_t> text = version.bytes(text_at, longest_text);
    auto end = std::ranges::find(text, 0);
    std::copy(text.begin(), end, buffer);
    request.data.length = static_cast<std::uint16_t>(end - text.begin());
    return 0;
}
