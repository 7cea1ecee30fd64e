// ht.cpp: 802.11n: what the station says of itself to networks, and the settings.
#include <algorithm>
#include <array>

#include "common/network/wifi/w5j2/data/data_parts.h"
#include "common/network/wifi/w5j2/data/ht_capabilities.h"
#include "common/network/wifi/w5j2/station/regions.h"

namespace {

constexpr std::uint8_t element_coexistence = 72, element_extended_capabilities = 127;
constexpr std::size_t ht_capabilities_size = 26;

// A capability in the words of dlan_adapter, and the number of its bit in the first two bytes of
// the element HT Capabilities.
struct capability_bit {
    dlan_ht_capability in_word;
    std::uint8_t in_element;
};
// What the element has from ht_cap_user_bg or, on 5 GHz, from ht_cap_user_a.
constexpr capability_bit user_bits[] = {
    {DLAN_HT_40_MHZ, 1},
    {DLAN_HT_GREENFIELD, 4},
    {DLAN_HT_SHORT_GUARD_20_MHZ, 5},
    {DLAN_HT_SHORT_GUARD_40_MHZ, 6},
    {DLAN_HT_RECEIVES_STBC, 8},
    {DLAN_HT_40_MHZ_INTOLERANT, 14},
};
// What it has from ht_cap_chip.
constexpr capability_bit chip_bits[] = {
    {DLAN_HT_LDPC, 0},
    {DLAN_HT_SENDS_STBC, 7},
    {DLAN_HT_DELAYED_BLOCK_ACK, 10},
    {DLAN_HT_DELAYED_BLOCK_ACK_TOO, 10},
};
// In the element: receives STBC of more streams, and long A-MSDUs.
constexpr std::uint16_t never_set = 1 << 9 | 1 << 11;

std::uint32_t user_word(bool is_5ghz)
{
    return is_5ghz ? dlan_adapter.ht_cap_user_a : dlan_adapter.ht_cap_user_bg;
}

// A network's capability information, with these bits as the station has them.
std::uint16_t wlan_ht_cap_info_set(std::uint16_t info, bool is_5ghz)
{
    auto translate = [&](std::span<const capability_bit> bits, std::uint32_t word) {
        for (const capability_bit &bit : bits)
            info &= static_cast<std::uint16_t>(~(1u << bit.in_element));
        for (const capability_bit &bit : bits) {
            if (word & bit.in_word)
                info |= static_cast<std::uint16_t>(1u << bit.in_element);
        }
    };
    translate(user_bits, user_word(is_5ghz));
    translate(chip_bits, dlan_adapter.ht_cap_chip);
    return info & static_cast<std::uint16_t>(~never_set);
}

// The rates that the station receives, as the element has them: a bit for each MCS.
std::array<std::uint8_t, 16> mcs_set(std::uint32_t user_words)
{
    std::array<std::uint8_t, 16> set{};
    std::size_t streams = dlan_adapter.ht_rx_mcs_bytes & 0x0F;
    std::fill_n(set.begin(), std::min(streams, set.size()), 0xFF);
    if (user_words & DLAN_HT_40_MHZ)
        set[4] |= 1;  // MCS 32
    return set;
}

// --- commands that carry settings: action (2), and values (2 each)

bool build_values(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::size_t values_size = 6;
    body.le16(order.action);
    body.bytes(order.data);
    body.fill(values_size - std::min(order.data.size(), values_size));
    return true;
}

bool build_txbuf_size(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(order.action == dlan_action_set ? dlan_adapter.txbuf_cfg_size : 0);
    return true;
}

bool build_amsdu_ctl(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(order.action == dlan_action_set ? byte_reader{order.data}.le16() : 0);
    body.le16(0);
    return true;
}

bool wlan_resp_ht_settings(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    if (body.le16() == dlan_action_get && request)
        for (std::size_t i = 0; i < 3; ++i)
            request->set(dlan_first_value + 2 * i, body.le16(), 2);
    return true;
}

bool answer_txbuf_size(dlan_priv_rec &, byte_reader body, dlan_request_rec *)
{
    body.skip(2);
    std::uint16_t size = body.le16();
    if (!body.failed())
        dlan_adapter.txbuf_cur_size = dlan_adapter.txbuf_max_size = size;
    return !body.failed();
}

bool wlan_resp_amsdu_ctl(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    if (request)
        for (std::size_t i = 0; i < 2; ++i)
            request->set(dlan_first_value + 2 * i, body.le16(), 2);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_HT_SETTINGS, build_values, wlan_resp_ht_settings},
    {WLAN_CMD_TX_BUFFER, build_txbuf_size, answer_txbuf_size},
    {WLAN_CMD_AMSDU_SETTINGS, build_amsdu_ctl, wlan_resp_amsdu_ctl},
};

}  // namespace

std::span<const dlan_command_row> wlan_ht_commands()
{
    return rows;
}

// --- elements

bool wlan_uses_ht(const bss_entry &network)
{
    return network.has_ht() && dlan_adapter.sta_band_set & WLAN_BANDS_HT;
}

std::uint16_t wlan_max_amsdu(byte_span ht_capabilities)
{
    constexpr std::uint16_t takes_long_ones = 1 << 11;
    return byte_reader{ht_capabilities}.le16() & takes_long_ones ? 8192 : 4096;
}

void wlan_ht_capabilities_tlv(byte_writer &out, byte_span network_element, bool is_5ghz)
{
    constexpr std::uint8_t longest_ampdu = 3;
    constexpr std::uint16_t reverse_direction = 1 << 11;
    byte_reader in{network_element};
    std::uint16_t info = in.le16();
    in.skip(1 + 16);
    std::uint16_t extended = in.le16();
    in.skip(4);
    std::uint8_t antenna_selection = in.u8();
    bool has_element = !in.failed();

    out.le16(WIFI_ELEMENT_HT_CAPABILITIES);
    out.le16(ht_capabilities_size);
    out.le16(wlan_ht_cap_info_set(has_element ? info : 0, is_5ghz));
    out.u8(longest_ampdu);
    out.bytes(mcs_set(user_word(is_5ghz)));
    out.le16(has_element ? extended & ~reverse_direction : 0);
    out.le32(dlan_station().beamform_cap);
    out.u8(has_element ? antenna_selection : 0);
}

namespace {

// Bits of the second byte of the element HT Operation.
constexpr std::uint8_t secondary_channel = 0x03, any_width = 0x04;

void append_ht_operation(byte_writer &out, byte_span operation, bool uses_40_mhz)
{
    out.le16(WLAN_TLV_HT_OPERATION);
    out.le16(wlan_ht_operation_size);
    out.u8(operation[0]);
    out.u8(uses_40_mhz ? operation[1] : operation[1] & ~(secondary_channel | any_width));
    out.bytes(operation.subspan(2, wlan_ht_operation_size - 2));
}

void append_channel(byte_writer &out, bool is_5ghz, byte_span operation, bool uses_40_mhz)
{
    unsigned secondary =
        uses_40_mhz && operation[1] & any_width ? operation[1] & secondary_channel : 0;
    wlan_append_channel_band(out, static_cast<std::uint8_t>(is_5ghz | secondary << 4),
                             operation[0]);
}

// Writes a TLV with the first byte of the element's body. Its type is the element's id.
void append_first_byte(byte_writer &out, byte_span element)
{
    if (element.size() >= 3)
        wlan_append_tlv(out, element[0], element.subspan(2, 1));
}

}  // namespace

void wlan_ht_join_tlvs(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network)
{
    wifi_elements elements = wifi_read_elements(network.elements());
    if (wifi_has(elements.ht_capabilities))
        wlan_ht_capabilities_tlv(out, elements.ht_capabilities, network.is_5ghz());
    if (wifi_has(elements.ht_operation)) {
        bool uses_40_mhz = user_word(network.is_5ghz()) & DLAN_HT_40_MHZ;
        if (priv.net_mode == WLAN_IBSS)
            append_ht_operation(out, elements.ht_operation, uses_40_mhz);
        append_channel(out, network.is_5ghz(), elements.ht_operation, uses_40_mhz);
    }
    append_first_byte(out, network.element(element_coexistence));
    append_first_byte(out, network.element(element_extended_capabilities));
}

void wlan_append_channel_band(byte_writer &out, std::uint8_t radio_type, std::uint8_t channel)
{
    out.le16(WLAN_TLV_CHANNEL_BAND);
    out.le16(wlan_channel_band_size);
    out.u8(radio_type);
    out.u8(channel);
    out.fill(wlan_channel_band_size - 2);
}

// --- requests. Above each function stands what its request carries, with sizes in bytes.

namespace {

constexpr bool is_rank(std::uint32_t value)
{
    return value < wlan_tids || value == wlan_no_aggregation;
}

// capabilities (4) | a dlan_ht_bands (4) | to read: whether the module's are wanted (4)
int ht_capabilities_request(dlan_priv_rec &, dlan_request_rec &request)
{
    constexpr std::size_t word_at = 4, band_at = 8, wants_chip_at = 12;
    std::uint32_t word = request.get(word_at), band = request.get(band_at);
    if (request.op == DLAN_GET) {
        bool wants_chip = request.get(wants_chip_at);
        request.set(word_at,
                    wants_chip ? dlan_adapter.ht_cap_chip : user_word(band == DLAN_HT_5GHZ));
        return DLAN_DONE;
    }
    if (word & ~DLAN_HT_40_MHZ_INTOLERANT & ~dlan_adapter.ht_cap_chip)
        return request.fail(DLAN_BAD_ARGUMENT);
    if (band != DLAN_HT_5GHZ)
        dlan_adapter.ht_cap_user_bg = word;
    if (band != DLAN_HT_2GHZ)
        dlan_adapter.ht_cap_user_a = word;
    return DLAN_DONE;
}

// Whether peers get no session, for each priority (1 each).
int ba_decline_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    wlan_data_state &data = wlan_data_of(priv);
    if (request.op == DLAN_SET && priv.link_up)
        return request.fail(DLAN_UNSUPPORTED);
    for (std::size_t tid = 0; tid < wlan_tids; ++tid) {
        std::uint32_t value = request.get(dlan_first_value + tid, 1);
        if (request.op == DLAN_GET)
            request.set(dlan_first_value + tid, data.ba_decline[tid], 1);
        else if (value > 1)
            return request.fail(DLAN_BAD_ARGUMENT);
        else
            data.ba_decline[tid] = value;
    }
    return DLAN_DONE;
}

// Ranks for sessions, and then for A-MSDUs, for each priority (1 each): see wlan_tid_ranks.
int aggregation_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t ampdu_at = dlan_first_value, amsdu_at = ampdu_at + wlan_tids;
    if (request.op == DLAN_SET && priv.link_up)
        return request.fail(DLAN_UNSUPPORTED);
    for (std::size_t tid = 0; tid < wlan_tids; ++tid) {
        wlan_tid_ranks &ranks = wlan_data_of(priv).ranks[tid];
        std::uint32_t ampdu = request.get(ampdu_at + tid, 1),
                      amsdu = request.get(amsdu_at + tid, 1);
        if (request.op == DLAN_GET) {
            request.set(ampdu_at + tid, ranks.user, 1);
            request.set(amsdu_at + tid, ranks.amsdu, 1);
        } else if (!is_rank(ampdu) || !is_rank(amsdu)) {
            return request.fail(DLAN_BAD_ARGUMENT);
        } else {
            ranks.user = ranks.ampdu = static_cast<std::uint8_t>(ampdu);
            ranks.amsdu = static_cast<std::uint8_t>(amsdu);
        }
    }
    return DLAN_DONE;
}

// time limit (4) | window for own frames (4) | window for others' (4)
int ba_parameters_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t timeout_at = 4, tx_window_at = 8, rx_window_at = 12;
    wlan_data_state &data = wlan_data_of(priv);
    if (request.op == DLAN_GET) {
        request.set(timeout_at, data.ba_timeout);
        request.set(tx_window_at, data.ba_tx_window);
        request.set(rx_window_at, data.ba_rx_window);
        return DLAN_DONE;
    }
    bool is_new = data.ba_timeout != request.get(timeout_at);
    data.ba_timeout = request.get(timeout_at);
    data.ba_tx_window = request.get(tx_window_at);
    data.ba_rx_window = request.get(rx_window_at);
    if (is_new)
        wlan_ba_tx_resend_all(priv);
    return DLAN_DONE;
}

// dlan_adapter_rec::txbuf_cfg_size (4). A set only reads it, too.
int txbuf_request(dlan_priv_rec &, dlan_request_rec &request)
{
    request.set(dlan_first_value, dlan_adapter.txbuf_cfg_size);
    return DLAN_DONE;
}

// The rates that the station receives (16): see mcs_set().
int mcs_request(dlan_priv_rec &, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        return request.fail(DLAN_UNSUPPORTED);
    auto set = mcs_set(dlan_adapter.ht_cap_user_bg | dlan_adapter.ht_cap_user_a);
    std::ranges::copy(set, request.bytes(dlan_first_value, set.size()).begin());
    return DLAN_DONE;
}

// dlan_priv_rec::beamform_cap (4).
int beamforming_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        priv.beamform_cap = request.get(dlan_first_value);
    else
        request.set(dlan_first_value, priv.beamform_cap);
    return DLAN_DONE;
}

// WLAN_REQ_HT_TX_SETTINGS: value (2) | not used (2) | a dlan_ht_bands (4), of which the command
//     carries the first two bytes
// WLAN_REQ_AMSDU_SETTINGS: value (2) | in answers only: a second one (2)
template <std::uint16_t code>
int setting_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t values_size = code == WLAN_CMD_HT_SETTINGS ? 6 : 2;
    std::uint16_t action = request.op == DLAN_SET ? dlan_action_set : dlan_action_get;
    return wlan_issue_command(
        priv,
        {.code = code, .action = action, .data = request.bytes(dlan_first_value, values_size)},
        &request);
}

constexpr struct {
    wlan_request sub_id;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
} requests[] = {
    {WLAN_REQ_HT_TX_SETTINGS, setting_request<WLAN_CMD_HT_SETTINGS>},
    {WLAN_REQ_HT_CAPABILITIES, ht_capabilities_request},
    {WLAN_REQ_BA_DECLINE, ba_decline_request},
    {WLAN_REQ_AGGREGATION, aggregation_request},
    {WLAN_REQ_BA_PARAMETERS, ba_parameters_request},
    {WLAN_REQ_TX_BUFFER, txbuf_request},
    {WLAN_REQ_AMSDU_SETTINGS, setting_request<WLAN_CMD_AMSDU_SETTINGS>},
    {WLAN_REQ_MCS_SET, mcs_request},
    {WLAN_REQ_BEAMFORMING, beamforming_request},
};

}  // namespace

int wlan_11n_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    for (const auto &row : requests)
        if (row.sub_id == request.sub_id())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}
