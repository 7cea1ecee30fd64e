// capabilities.cpp: the elements HT Capabilities and WMM, and the module's settings that follow
// from them.
#include <algorithm>

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"

namespace {

constexpr std::uint16_t ht_capabilities = 0x0120;       // short guard interval, one STBC stream
constexpr std::uint16_t short_guard_interval = 0x0060;  // with 20 or 40 MHz
constexpr std::uint8_t ampdu_parameters = 0x02;         // aggregates of up to 32 KiB
constexpr std::uint8_t all_queues = 15;                 // a mask, for U-APSD
constexpr unsigned txop_unit_us = 32;
constexpr std::uint32_t max_receive_lifetime = 200;  // in the module's own unit

// WMM's numbers.
enum category : std::uint8_t { best_effort, background, video, voice, categories };
struct edca {
    std::uint8_t aifsn;
    std::uint16_t cw_min, cw_max;  // contention window, in slots (255 at most); or its exponents
    std::uint16_t txop;            // in 32 us
};
// For an access point that names none. Their windows are exponents, as in beacons, and go to the
// module like that. WMM itself has an AIFSN of 3 for best effort and 7 for background, the other
// way round. The module's maker has chosen both; why isn't known.
constexpr edca defaults[categories] = {{7, 4, 10, 0}, {3, 4, 10, 0}, {2, 3, 4, 94}, {2, 2, 3, 47}};

// WMM's elements, from the OUI on:
//
//     OUI and type (4) | subtype | version | QoS information | in parameters only: 0 (1)
//         | for each queue: AIFSN and category | exponents of the windows | TXOP (2)
enum wmm_subtype : std::uint8_t { information_element, parameter_element };
constexpr std::uint8_t wmm_version = 1;

void read_parameters(byte_span element, edca (&queues)[categories])
{
    byte_reader in{element};
    in.skip(5);
    if (in.u8() != wmm_version)
        return;
    in.skip(2);
    while (in.left() >= 4) {
        std::uint8_t first = in.u8(), windows = in.u8();
        auto window = [](unsigned exponent) {
            return static_cast<std::uint16_t>(std::min((1u << exponent) - 1, 255u));
        };
        queues[first >> 5 & 3] = {static_cast<std::uint8_t>(first & 15), window(windows & 15),
                                  window(windows >> 4), in.le16()};
    }
}

void write_wmm_header(byte_writer &out, std::uint8_t length, wmm_subtype subtype)
{
    out.u8(WIFI_ELEMENT_VENDOR);
    out.u8(length);
    out.be32(WIFI_VENDOR_WMM);
    out.u8(subtype);
    out.u8(wmm_version);
}

}  // namespace

//     id | length | capabilities (2) | A-MPDU parameters | set of MCS (16) | 0 (7)
void arvo_write_ht_capabilities(byte_writer &out)
{
    constexpr std::uint8_t length = 26, mcs_0_to_7 = 0xFF, tx_set_defined = 1;
    out.u8(WIFI_ELEMENT_HT_CAPABILITIES);
    out.u8(length);
    out.le16(ht_capabilities);
    out.u8(ampdu_parameters);
    out.u8(mcs_0_to_7);
    out.fill(11);
    out.u8(tx_set_defined);
    out.fill(10);
}

//     id | length | channel | second channel and width | protection (2) | 0 (2)
//         | basic set of MCS (16)
void arvo_write_ht_operation(byte_writer &out, std::uint8_t channel)
{
    constexpr std::uint8_t length = 22;
    constexpr std::uint8_t older_stations = 0x03, without_greenfield = 0x04, reserved = 0x08;
    out.u8(WIFI_ELEMENT_HT_OPERATION);
    out.u8(length);
    out.u8(channel);
    out.u8(0);
    out.u8(older_stations | without_greenfield | reserved);
    out.fill(19);
}

void arvo_write_wmm_info(byte_writer &out)
{
    constexpr std::uint8_t length = 7;
    write_wmm_header(out, length, information_element);
    out.u8(all_queues);
}

void arvo_write_wmm_parameters(byte_writer &out)
{
    constexpr std::uint8_t length = 24, uapsd = 0x80, parameter_set = 15;
    write_wmm_header(out, length, parameter_element);
    out.u8(uapsd | parameter_set);
    out.u8(0);
    for (unsigned i = 0; i < categories; ++i) {
        const edca &queue = defaults[i];
        out.u8(static_cast<std::uint8_t>(queue.aifsn | i << 5));
        out.u8(static_cast<std::uint8_t>(queue.cw_min | queue.cw_max << 4));
        out.le16(queue.txop);
    }
}

int arvo_set_edca(arvowifi_vif &vif, byte_span wmm_parameters)
{
    edca queues[categories];
    std::ranges::copy(defaults, queues);
    if (wifi_has(wmm_parameters))
        read_parameters(wmm_parameters, queues);
    constexpr category order[] = {background, best_effort, video, voice};  // the module's
    int error = wsm_request(WSM_SET_EDCA, vif.id, [&](byte_writer &out) {
        for (category i : order)
            out.le16(queues[i].cw_min);
        for (category i : order)
            out.le16(queues[i].cw_max);
        for (category i : order)
            out.u8(queues[i].aifsn);
        for (category i : order)
            out.le16(static_cast<std::uint16_t>(queues[i].txop * txop_unit_us));
        for (unsigned i = 0; i < categories; ++i)
            out.le32(max_receive_lifetime);
    });
    if (error != 0)
        return error;
    constexpr std::uint8_t uapsd_flags[8] = {all_queues};
    return wsm_write_mib(MIB_UAPSD, uapsd_flags, vif.id);
}

std::uint32_t arvowifi_rate_mask_to_hw(std::uint32_t mask)
{
    std::uint32_t result = 0;
    for (unsigned i = 0; i < std::size(wifi_rates); ++i)
        result |= (mask >> i & 1) << wifi_rates[i].hardware_index;
    return result;
}

void arvo_note_abilities(arvo_link &link, const wifi_elements &elements)
{
    link.has_wmm = wifi_has(elements.wmm_info) || wifi_has(elements.wmm_parameters);
    link.has_ht = wifi_has(elements.ht_capabilities);
    link.has_short_guard =
        link.has_ht && byte_reader{elements.ht_capabilities}.le16() & short_guard_interval;
    constexpr std::size_t qos_information = 6;  // its place in the element
    if (elements.wmm_info.size() > qos_information)
        link.uapsd_queues = elements.wmm_info[qos_information] & all_queues;
}
