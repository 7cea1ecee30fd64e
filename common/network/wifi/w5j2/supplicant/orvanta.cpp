// orvanta.cpp: the supplicant's requests to the driver, and the driver's events for it. A key goes
// there as an iw_encode_ext:
//
//     index + 1 (4) | 0 (18) | peer (6) | 0 (10) | length (2) | key
#include <algorithm>

#include <linux/wireless.h>

#include "common/base/text/str.h"
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"

namespace {

// The fields before the key: 4 + 18 + 6 + 10 + 2.
constexpr std::size_t key_header = 40;

// Takes a socket address, of which the first 8 bytes count; a shorter one is ignored.
void on_new_access_point(wpa_supplicant &wpa_s, byte_reader in)
{
    in.skip(2);  // the address family
    byte_span address = in.bytes(6);
    if (in.failed())
        return;
    // Both stand for none: zeros, and 0x44 in each place.
    bool is_none = std::ranges::all_of(
        address, [&](std::uint8_t b) { return b == address[0] && (b == 0 || b == 0x44); });
    if (is_none)
        sup_on_disassoc(wpa_s);
    else
        sup_on_assoc(wpa_s);
}

// Up to the first pair that is no hexadecimal number.
std::vector<std::uint8_t> read_hex(std::string_view text)
{
    std::vector<std::uint8_t> bytes;
    // Takes two digits at a time: "3014)" gives 0x30 and 0x14, and the single character that is
    // left ends the loop.
    for (; text.size() >= 2; text.remove_prefix(2)) {
        auto byte = str_to_number<std::uint8_t>(text.substr(0, 2), 16);
        if (!byte)
            break;
        bytes.push_back(*byte);
    }
    return bytes;
}

// The payload is a length (2), flags (2) and the text, whose beginning tells what has happened.
// Other texts are ignored.
void on_custom_text(wpa_supplicant &wpa_s, byte_reader in)
{
    constexpr std::string_view mic_failure = "MLME-MICHAELMICFAILURE.indication",
                               assoc_info = "ASSOCINFO(ReqIEs=";
    std::size_t length = in.le16();
    in.skip(2);  // flags
    std::string_view text = in.text(length);
    if (text.starts_with(mic_failure))
        sup_on_mic_failure(wpa_s, text.find(" unicast ") != text.npos);
    else if (text.starts_with(assoc_info))
        sup_on_assoc_info(wpa_s, read_hex(text.substr(assoc_info.size())));
}

}  // namespace

// The element is set before the join, because the association request carries it. All three steps
// are tried even if one fails, and one failure is enough for -1. A 0 means only that the request
// was taken; the association itself is reported by an event.
int wpa_driver_orvanta_associate(byte_span own_ie, const wifi_address &access_point)
{
    int mode_error = WlanSetMode(WIFI_INFRASTRUCTURE);
    int element_error = w5j2_current_driver().set_wpa_ie(own_ie);
    int join_error = WlanJoinAccessPoint(access_point);
    return mode_error == 0 && element_error == 0 && join_error == 0 ? 0 : -1;
}

int wpa_driver_orvanta_set_key(const wifi_address &address, std::uint8_t key_index, byte_span key)
{
    std::vector<std::uint8_t> record(key_header + key.size());
    byte_writer out{record};
    // The wireless extensions count keys from 1, so key 0 goes out as 1.
    out.le32(key_index + 1u);
    out.fill(18);
    out.bytes(address);
    out.fill(10);
    out.le16(static_cast<std::uint16_t>(key.size()));
    out.bytes(key);
    wireless_request request;
    // The request only points to the record, which therefore has to outlive the call below.
    request.data = {record.data(), static_cast<std::uint16_t>(record.size()),
                    static_cast<std::uint16_t>(key_index + 1)};
    return w5j2_send_request(SIOCSIWENCODEEXT, request);
}

void do_wpa_driver_wext_event_wireless(wpa_supplicant &wpa_s, byte_span events)
{
    byte_reader in{events};
    while (in.left() > 4) {
        // The two reads happen in this order, as each declarator is evaluated completely before
        // the next.
        std::uint16_t length = in.le16(), command = in.le16();
        if (length <= 4)
            return;
        // The length includes the 4 bytes just read: 20 means a payload of 16. One that exceeds
        // the rest ends the reading, since the next event can't be found.
        byte_reader payload = in.nested(length - 4u);
        if (payload.failed())
            return;
        switch (command) {
        case SIOCGIWAP:
            on_new_access_point(wpa_s, payload);
            break;
        case SIOCGIWSCAN:
            sup_on_scan_results(wpa_s);
            break;
        case IWEVCUSTOM:
            on_custom_text(wpa_s, payload);
            break;
        case IWEVMICHAELMICFAILURE:
            // The payload begins with the flags; without the group bit the frame counts as
            // pairwise.
            sup_on_mic_failure(wpa_s, !(payload.le32() & IW_MICFAILURE_GROUP));
            break;
        default:
            break;
        }
    }
}
