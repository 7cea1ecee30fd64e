// wireless_events.cpp: events for the supplicant, in the form of the Linux wireless extensions:
//
//     length (2), all of it | event (2) | data
//
// The data of texts and scans is a point: length (2), flags (2), and then the text.
#include <linux/wireless.h>

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/control/w5j2_events.h"
#include "common/network/wifi/w5j2/supplicant/supplicant.h"

namespace {

constexpr std::size_t point_size = 4;

// `size` is that of the data, and `write` writes as much of it as isn't zero.
template <typename Write>
void os_send_wireless_event(std::uint16_t event, std::size_t size, Write write)
{
    std::vector<std::uint8_t> record(4 + size);
    byte_writer out{record};
    out.le16(static_cast<std::uint16_t>(record.size()));
    out.le16(event);
    write(out);
    wpa_driver_wext_event_wireless(record);
}

}  // namespace

void wosl_send_bssid_event(const wifi_address &bssid)
{
    constexpr std::size_t address_size = 16;  // a sockaddr
    constexpr std::uint16_t ethernet = 1;     // its family
    os_send_wireless_event(SIOCGIWAP, address_size, [&](byte_writer &out) {
        out.le16(ethernet);
        out.bytes(bssid);
    });
}

void wosl_send_scan_event()
{
    os_send_wireless_event(SIOCGIWSCAN, point_size, [](byte_writer &) {});
}

void wosl_send_custom_event(std::string_view text, byte_span data)
{
    std::size_t length = text.size() + 1 + data.size();
    if (length > dlan_longest_custom_event)
        return;
    os_send_wireless_event(IWEVCUSTOM, point_size + length, [&](byte_writer &out) {
        out.le16(static_cast<std::uint16_t>(length));
        out.le16(0);
        out.text(text);
        out.u8(0);
        out.bytes(data);
    });
}

void wosl_send_mic_failure_event(bool pairwise)
{
    constexpr std::size_t record_size = 28;  // flags (4), and an address and a counter, kept 0
    os_send_wireless_event(IWEVMICHAELMICFAILURE, record_size, [=](byte_writer &out) {
        out.le32(pairwise ? IW_MICFAILURE_PAIRWISE : IW_MICFAILURE_GROUP);
    });
}

void wosl_forward_event(dlan_interface &iface, byte_span data)
{
    dlanevent_post(iface.name, data.data(), static_cast<std::uint32_t>(data.size()));
}
