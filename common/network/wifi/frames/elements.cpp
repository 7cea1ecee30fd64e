#include "common/network/wifi/frames/elements.h"

#include <vector>

#include "common/network/wifi/frames/headers.h"

namespace {

constexpr std::size_t first_rates = 8;     // what the element Supported Rates holds
constexpr std::uint8_t basic_rate = 0x80;  // a flag beside the rate

// A WMM element has a subtype behind its OUI and type.
constexpr std::size_t wmm_subtype_offset = 4;
constexpr std::uint8_t wmm_info_subtype = 0, wmm_parameters_subtype = 1;

std::uint32_t vendor_of(byte_span body)
{
    return byte_reader{body}.be32();
}

void note_vendor_element(wifi_elements &found, byte_span body)
{
    switch (vendor_of(body)) {
    case WIFI_VENDOR_WPA:
        found.wpa = body;
        break;
    case WIFI_VENDOR_WPS:
        found.wps = body;
        break;
    case WIFI_VENDOR_WMM:
        if (body.size() <= wmm_subtype_offset)
            break;
        if (body[wmm_subtype_offset] == wmm_info_subtype)
            found.wmm_info = body;
        else if (body[wmm_subtype_offset] == wmm_parameters_subtype)
            found.wmm_parameters = body;
        break;
    default:
        break;
    }
}

constexpr struct {
    std::uint8_t id;
    std::uint8_t least;  // bytes of the body
    byte_span wifi_elements::*body;
} known_elements[] = {
    {WIFI_ELEMENT_SSID, 0, &wifi_elements::ssid},
    {WIFI_ELEMENT_RATES, 0, &wifi_elements::rates},
    {WIFI_ELEMENT_CHANNEL, 1, &wifi_elements::channel},
    // Most TIMs have 4 bytes and count as absent: the ARVO2100 then listens to every beacon.
    {WIFI_ELEMENT_TIM, 6, &wifi_elements::tim},
    {WIFI_ELEMENT_CHALLENGE, 1, &wifi_elements::challenge},
    {WIFI_ELEMENT_CHANNEL_SWITCH, 3, &wifi_elements::channel_switch},
    {WIFI_ELEMENT_ERP, 1, &wifi_elements::erp},
    {WIFI_ELEMENT_HT_CAPABILITIES, 26, &wifi_elements::ht_capabilities},
    {WIFI_ELEMENT_RSN, 0, &wifi_elements::rsn},
    {WIFI_ELEMENT_MORE_RATES, 0, &wifi_elements::more_rates},
    {WIFI_ELEMENT_TIMEOUT, 5, &wifi_elements::timeout},
    {WIFI_ELEMENT_EXTENDED_CHANNEL_SWITCH, 4, &wifi_elements::extended_channel_switch},
    {WIFI_ELEMENT_HT_OPERATION, 22, &wifi_elements::ht_operation},
    {WIFI_ELEMENT_SECONDARY_CHANNEL, 1, &wifi_elements::secondary_channel},
};

template <typename Matches>
byte_span find(byte_span elements, Matches matches)
{
    byte_span found;
    wifi_visit_elements(elements, [&](std::uint8_t id, byte_span whole) {
        if (!wifi_has(found) && matches(id, whole))
            found = whole;
    });
    return found;
}

}  // namespace

byte_span wifi_find_element(byte_span elements, std::uint8_t id)
{
    return find(elements, [=](std::uint8_t its_id, byte_span) { return its_id == id; });
}

byte_span wifi_find_vendor_element(byte_span elements, std::uint32_t vendor)
{
    return find(elements, [=](std::uint8_t id, byte_span whole) {
        return id == WIFI_ELEMENT_VENDOR && vendor_of(whole.subspan(2)) == vendor;
    });
}

wifi_elements wifi_read_elements(byte_span elements)
{
    wifi_elements found;
    wifi_visit_elements(elements, [&](std::uint8_t id, byte_span whole) {
        byte_span body = whole.subspan(2);
        if (id == WIFI_ELEMENT_VENDOR)
            note_vendor_element(found, body);
        for (const auto &known : known_elements) {
            if (known.id == id && body.size() >= known.least)
                found.*known.body = body;
        }
    });
    found.ssid = found.ssid.first(std::min(found.ssid.size(), wifi_max_ssid));
    return found;
}

byte_span wifi_elements_of(byte_span frame)
{
    constexpr struct {
        wifi_frame_kind kind;
        std::size_t fixed_fields;  // bytes between the header and the elements
    } kinds[] = {{WIFI_BEACON, 12},          {WIFI_PROBE_RESPONSE, 12},
                 {WIFI_PROBE_REQUEST, 0},    {WIFI_ASSOC_REQUEST, 4},
                 {WIFI_REASSOC_REQUEST, 10}, {WIFI_ASSOC_RESPONSE, 6},
                 {WIFI_REASSOC_RESPONSE, 6}, {WIFI_AUTH, 6}};
    std::optional<wifi_header> header = wifi_read_header(frame);
    for (const auto &known : kinds) {
        if (header && header->kind == known.kind &&
            frame.size() >= header->length + known.fixed_fields)
            return frame.subspan(header->length + known.fixed_fields);
    }
    return {};
}

void wifi_write_element(byte_writer &out, std::uint8_t id, byte_span body)
{
    out.u8(id);
    out.u8(static_cast<std::uint8_t>(body.size()));
    out.bytes(body);
}

wifi_rate_masks wifi_read_rates(const wifi_elements &elements)
{
    wifi_rate_masks masks;
    for (byte_span list : {elements.rates, elements.more_rates}) {
        for (std::uint8_t rate : list) {
            for (unsigned i = 0; i < std::size(wifi_rates); ++i) {
                if (wifi_rates[i].half_megabits != (rate & ~basic_rate))
                    continue;
                masks.supported |= 1u << i;
                if (rate & basic_rate)
                    masks.basic |= 1u << i;
            }
        }
    }
    return masks;
}

void wifi_write_rates(byte_writer &out, std::uint32_t mask)
{
    std::vector<std::uint8_t> rates;
    for (unsigned i = 0; i < std::size(wifi_rates); ++i) {
        if (mask >> i & 1)
            rates.push_back(wifi_rates[i].half_megabits |
                            (wifi_rates[i].is_basic ? basic_rate : 0));
    }
    byte_span all{rates};
    std::size_t split = std::min(all.size(), first_rates);
    wifi_write_element(out, WIFI_ELEMENT_RATES, all.first(split));
    if (all.size() > split)
        wifi_write_element(out, WIFI_ELEMENT_MORE_RATES, all.subspan(split));
}
