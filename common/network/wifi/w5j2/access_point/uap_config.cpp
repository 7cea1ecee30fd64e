/*
 * Turns a dlan_uap_bss_config_rec into the module's TLVs and back, driven by one table, `tlvs`. An
 * entry either describes a number by its place, widths and range, or has functions that handle its
 * value. wlan_uap_write_config() walks the table in order and drops an entry whose value came out
 * empty, which is how an unset field stays unsent. wlan_uap_parse_bss_config() looks up each
 * received type in the same table. wosl_uap_cfg_init() fills a record with values that the writers
 * reject, so its fillers and the tests on the way out must be changed together.
 */
#include "common/network/wifi/w5j2/access_point/uap_config.h"

#include <array>
#include <cstddef>
#include <cstring>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/data/data.h"

namespace {

using config_rec = dlan_uap_bss_config_rec;

// The module takes 0x40 for a kind of WPA, too. The printer never sets it.
constexpr std::uint16_t wpa_protocols = UAP_WPA_AND_WPA2 | 0x40;

// Decides whether the security TLVs go out. It looks at this record's protocol, not at what the
// module uses now: a record from wosl_uap_cfg_init() has protocol 0, so a passphrase or cipher put
// into it stays unsent until the protocol is set, too.
bool has_wpa(const config_rec &config)
{
    return config.protocol & wpa_protocols;
}

// --- fields that are one number

template <std::uint32_t low, std::uint32_t high>
constexpr bool within(std::uint32_t value)
{
    return value >= low && value <= high;
}
// 0 passes besides the range: 0 and 300 are sent, 299 is left out.
constexpr bool is_age_out(std::uint32_t value)
{
    return value == 0 || within<300, 864000>(value);
}
constexpr bool is_auth_mode(std::uint32_t value)
{
    return value == DLAN_AUTH_OPEN || value == DLAN_AUTH_SHARED_KEY || value == DLAN_AUTH_AUTOMATIC;
}
// For a number that is parsed but not sent: write_value() finds whatever it holds invalid.
constexpr bool never(std::uint32_t)
{
    return false;
}
// The marker is the only bound: 0x7FFFFFFE is sent, 0x7FFFFFFF and above are not.
constexpr bool is_set(std::uint32_t value)
{
    return value < uap_unset;
}

// A number in the record, and how it is sent.
struct number_field {
    std::size_t at = 0;           // in the record
    std::uint8_t width = 0;       // there, in bytes; 0: there is no number
    std::uint8_t wire_width = 0;  // in the TLV, in bytes
    // Must be given where `width` isn't 0, since write_value() calls it without a test for null.
    bool (*is_valid)(std::uint32_t) = nullptr;
    // Matters for sending only. The parser stores the number whatever the protocol is.
    bool only_with_wpa = false;
};

// Copies `width` bytes, at most 4, to the start of a zeroed word. On a little-endian processor
// these are the low bytes, so the word is the number.
std::uint32_t read_number(const config_rec &config, const number_field &field)
{
    std::uint32_t value = 0;
    std::memcpy(&value, reinterpret_cast<const std::uint8_t *>(&config) + field.at, field.width);
    return value;
}

// The counterpart of read_number(): the low `width` bytes are stored, and higher ones are dropped.
void write_number(config_rec &config, const number_field &field, std::uint32_t value)
{
    std::memcpy(reinterpret_cast<std::uint8_t *>(&config) + field.at, &value, field.width);
}

// Lowest byte first: 1000 (0x03E8) with width 2 goes out as E8 03.
void write_le(byte_writer &out, std::uint32_t value, unsigned width)
{
    for (unsigned i = 0; i < width; ++i)
        out.u8(static_cast<std::uint8_t>(value >> 8 * i));
}

// A value shorter than `width` counts as if zeros followed, so an empty one gives 0. Bytes beyond
// `width` stay unread.
std::uint32_t read_le(byte_reader &in, unsigned width)
{
    std::uint32_t value = 0;
    for (unsigned i = 0; i < width && in.left() > 0; ++i)
        value |= std::uint32_t{in.u8()} << 8 * i;
    return value;
}

// --- the others. A writer that writes nothing leaves its TLV out.

template <std::size_t size>
void copy_to(byte_span from, std::uint8_t (&to)[size])
{
    // Takes what fits. A shorter source leaves the end of the array as it was, which is 0 in a
    // record that is being parsed.
    std::copy_n(from.begin(), std::min(from.size(), size), to);
}

void write_mac_addr(const config_rec &config, byte_writer &out)
{
    if (config.mac_addr != wifi_address{})
        out.bytes(config.mac_addr);
}
void parse_mac_addr(byte_reader in, config_rec &config)
{
    std::ranges::copy(in.bytes(config.mac_addr.size()), config.mac_addr.begin());
}

void write_ssid(const config_rec &config, byte_writer &out)
{
    // An empty name writes no bytes, so there is no TLV and the module keeps the name it has.
    out.bytes(config.ssid.name());
}
void parse_ssid(byte_reader in, config_rec &config)
{
    // Cut to the same limit as the bytes, so that the length stays within the array.
    config.ssid.length = std::min<std::uint32_t>(in.left(), sizeof config.ssid.bytes);
    copy_to(in.rest(), config.ssid.bytes);
}

void write_rates(const config_rec &config, byte_writer &out)
{
    // The list ends at the first 0 or at the end of the array. A 0 in front means no rates, and no
    // TLV.
    out.bytes({config.rates, std::ranges::find(config.rates, 0)});
}
void parse_rates(byte_reader in, config_rec &config)
{
    copy_to(in.rest(), config.rates);
}

enum antenna : std::uint8_t { receiving, transmitting };  // as the module numbers them
template <antenna which>
void write_antenna(const config_rec &config, byte_writer &out)
{
    // One TLV carries one antenna, so the table has an entry for each. The filler 0x7F, like any
    // value above 1, leaves it out.
    std::uint8_t value = which == transmitting ? config.tx_antenna : config.rx_antenna;
    if (value <= 1) {
        out.u8(which);
        out.u8(value);
    }
}
void parse_antenna(byte_reader in, config_rec &config)
{
    // The value names its antenna, so one parser serves both. Any number but `transmitting` counts
    // as receiving.
    const std::uint8_t which = in.u8(), value = in.u8();
    (which == transmitting ? config.tx_antenna : config.rx_antenna) = value;
}

void write_filter(const config_rec &config, byte_writer &out)
{
    constexpr std::uint16_t last_mode = 2;  // the modes are those of wifi_mac_filter_t
    // The filler 0x7FFF is above last_mode, so an untouched filter isn't sent. A count beyond the
    // array drops the whole TLV, not just the surplus addresses.
    if (config.filter_mode > last_mode || config.filter_count > std::size(config.filter))
        return;
    out.u8(static_cast<std::uint8_t>(config.filter_mode));
    out.u8(static_cast<std::uint8_t>(config.filter_count));
    for (const wifi_address &address : std::span{config.filter}.first(config.filter_count))
        out.bytes(address);
}
void parse_filter(byte_reader in, config_rec &config)
{
    config.filter_mode = in.u8();
    config.filter_count = std::min<std::uint16_t>(in.u8(), std::size(config.filter));
    for (wifi_address &address : std::span{config.filter}.first(config.filter_count))
        std::ranges::copy(in.bytes(address.size()), address.begin());
}

void write_channel(const config_rec &config, byte_writer &out)
{
    constexpr std::uint8_t automatic = 0x40;  // the module chooses the channel
    // With the automatic bit the channel's number isn't tested: band_config 0x40 with channel 0 is
    // sent, band_config 0 with channel 0 is not.
    if (!(config.band_config & automatic) && !within<1, UAP_LAST_CHANNEL>(config.channel))
        return;
    out.u8(config.band_config);
    out.u8(config.channel);
}
void parse_channel(byte_reader in, config_rec &config)
{
    config.band_config = in.u8();
    config.channel = in.u8();
}

void write_channel_list(const config_rec &config, byte_writer &out)
{
    // Too large a count drops the list. A count of 0 writes nothing below, which has the same
    // effect.
    if (config.channel_count > std::size(config.channels))
        return;
    for (const auto &channel : std::span{config.channels}.first(config.channel_count)) {
        out.u8(channel.flags);
        out.u8(channel.number);
        // The record keeps two bytes of an entry. The others are filled up here and skipped by the
        // parser, so that entries stay wlan_channel_band_size apart.
        out.fill(wlan_channel_band_size - 2);
    }
}
void parse_channel_list(byte_reader in, config_rec &config)
{
    // The division drops an incomplete entry at the end, and the minimum drops those for which the
    // record has no room.
    config.channel_count = static_cast<std::uint32_t>(
        std::min(in.left() / wlan_channel_band_size, std::size(config.channels)));
    for (auto &channel : std::span{config.channels}.first(config.channel_count)) {
        channel.flags = in.u8();
        channel.number = in.u8();
        in.skip(wlan_channel_band_size - 2);
    }
}

// --- security

void write_key_management(const config_rec &config, byte_writer &out)
{
    // The protocol is the only condition. With WPA both words are sent as they stand, even if they
    // are 0.
    if (!has_wpa(config))
        return;
    out.le16(config.key_management);
    out.le16(config.key_management_option);
}
void parse_key_management(byte_reader in, config_rec &config)
{
    config.key_management = in.le16();
    config.key_management_option = in.le16();
}

bool is_cipher(std::uint8_t cipher)
{
    // One of the two bits is enough. 0, as in a fresh record, is no cipher and keeps its TLV from
    // being sent.
    return cipher & (UAP_TKIP | UAP_CCMP);
}

template <uap_protocol protocol>
void write_pairwise(const config_rec &config, byte_writer &out)
{
    // has_wpa() accepts either WPA, not just `protocol`: with WPA2 alone, wpa_ciphers still goes
    // out if it names a cipher. So ciphers of a protocol that isn't wanted must be 0.
    std::uint8_t cipher = protocol == UAP_WPA ? config.wpa_ciphers : config.wpa2_ciphers;
    if (!has_wpa(config) || !is_cipher(cipher))
        return;
    out.le16(protocol);
    out.u8(cipher);
    out.u8(0);
}
void parse_pairwise(byte_reader in, config_rec &config)
{
    std::uint16_t protocol = in.le16();
    std::uint8_t cipher = in.u8();
    // Tested bit by bit, so a TLV for 0x28 (8 and 0x20) sets both fields.
    if (protocol & UAP_WPA)
        config.wpa_ciphers = cipher;
    if (protocol & UAP_WPA2)
        config.wpa2_ciphers = cipher;
}

void write_group_cipher(const config_rec &config, byte_writer &out)
{
    if (!has_wpa(config) || !is_cipher(config.group_cipher))
        return;
    out.u8(config.group_cipher);
    out.u8(0);
}
void parse_group_cipher(byte_reader in, config_rec &config)
{
    config.group_cipher = in.u8();
}

void write_passphrase(const config_rec &config, byte_writer &out)
{
    // The length decides how much is sent, not a terminating zero. Length 0 writes nothing.
    if (has_wpa(config))
        out.text({config.passphrase,
                  std::min<std::size_t>(config.passphrase_length, sizeof config.passphrase)});
}
void parse_passphrase(byte_reader in, config_rec &config)
{
    config.passphrase_length = std::min<std::uint32_t>(in.left(), sizeof config.passphrase);
    std::ranges::copy(in.text(config.passphrase_length), config.passphrase);
}

// Whether a WEP key can have this length, as bytes or as hexadecimal digits.
constexpr bool is_wep_length(std::uint32_t length)
{
    return length == dlan_wep40_key_size || length == 2 * dlan_wep40_key_size ||
           length == dlan_wep104_key_size || length == 2 * dlan_wep104_key_size;
}

template <unsigned slot>
void write_wep_key(const config_rec &config, byte_writer &out)
{
    const auto &key = config.wep_keys[slot];
    // An unused slot has length 0, which is_wep_length() refuses, so no TLV is sent for it.
    if (has_wpa(config) || !is_wep_length(key.length))
        return;
    // The number comes from the record. `slot` only says which of its entries to read.
    out.u8(key.index);
    out.u8(key.is_default);
    out.bytes({key.bytes, key.length});
}
void parse_wep_key(byte_reader in, config_rec &config)
{
    std::uint8_t index = in.u8();
    // The module's number chooses the slot, so one beyond the array has no place and the key is
    // dropped.
    if (index >= std::size(config.wep_keys))
        return;
    auto &key = config.wep_keys[index];
    key.index = index;
    key.is_default = in.u8();
    key.length = std::min<std::uint16_t>(static_cast<std::uint16_t>(in.left()), sizeof key.bytes);
    copy_to(in.rest(), key.bytes);
}

// --- bodies of elements

constexpr std::size_t ht_rest = 7;  // extended capabilities (2), beamforming (4), antennas (1)

void write_ht_capabilities(const config_rec &config, byte_writer &out)
{
    // This one field decides for the whole element: if it is 0, the MCS set and the rest aren't
    // sent either.
    if (config.ht_capabilities == 0)
        return;
    out.le16(config.ht_capabilities);
    out.u8(config.ampdu_parameters);
    out.bytes(config.mcs_set);
    out.bytes({config.ht_spare, ht_rest});
}
void parse_ht_capabilities(byte_reader in, config_rec &config)
{
    config.ht_capabilities = in.le16();
    config.ampdu_parameters = in.u8();
    copy_to(in.bytes(sizeof config.mcs_set), config.mcs_set);
    copy_to(in.rest(), config.ht_spare);
}

void write_wmm(const config_rec &config, byte_writer &out)
{
    constexpr std::uint8_t aci_aifsn_bits = 0x7F;
    // Just 0 and UAP_UAPSD pass. The filler 0x7F is neither and leaves WMM alone, but a record
    // that was merely zeroed passes and sends its access categories, too.
    if (config.qos_info != 0 && config.qos_info != UAP_UAPSD)
        return;
    out.bytes(config.wmm_header);
    out.u8(config.qos_info);
    out.u8(0);
    for (const auto &category : config.access_categories) {
        // Clears bit 7 and keeps the others: 0xA4 becomes 0x24.
        out.u8(category.aci_aifsn & aci_aifsn_bits);
        out.u8(category.ecw);
        out.le16(category.txop_limit);
    }
}
void parse_wmm(byte_reader in, config_rec &config)
{
    // The header isn't stored, so wmm_header stays 0 in a parsed record.
    in.skip(sizeof config.wmm_header);
    config.qos_info = in.u8();
    in.skip(1);
    for (auto &category : config.access_categories) {
        category.aci_aifsn = in.u8();
        category.ecw = in.u8();
        category.txop_limit = in.le16();
    }
}

// --- all of them, in the order in which they are sent

// Either a number, or functions of its own. Where several have one type, the first one parses it.
struct config_tlv {
    std::uint16_t type;
    // Its width stays 0 where `write` is given. wosl_uap_cfg_init() tells by this which entries
    // need a filler.
    number_field number = {};
    // If given, it is used instead of the number, and must do its own tests for range and
    // protocol.
    void (*write)(const config_rec &, byte_writer &value) = nullptr;
    // A later entry of the same type needs none, because the lookup stops at the first.
    void (*parse)(byte_reader value, config_rec &) = nullptr;
};

constexpr bool only_with_wpa = true;

// A field's name, and the rest of its number_field from `wire_width` on.
#define NUMBER(name, ...) {offsetof(config_rec, name), sizeof config_rec::name, __VA_ARGS__}

// The width in the record is taken from the field itself, and the one given here is that of the
// TLV. The test of a new number must refuse the filler for its width, 0x7F, 0x7FFF or 0x7FFFFFFF.
// Otherwise wosl_uap_cfg_init() needs another filler for it, as for the protocol.
constexpr config_tlv tlvs[] = {
    {uap_tlv_mac_addr, {}, write_mac_addr, parse_mac_addr},
    {WIFI_ELEMENT_SSID, {}, write_ssid, parse_ssid},
    {0x012C, NUMBER(beacon_period, 2, within<50, 4000>)},
    {0x012D, NUMBER(dtim_period, 1, within<1, 100>)},
    {WIFI_ELEMENT_RATES, {}, write_rates, parse_rates},
    {0x0135, NUMBER(tx_data_rate, 2, within<0, 108>)},
    {0x0162, NUMBER(group_data_rate, 2, within<0, 108>)},
    {0x012F, NUMBER(tx_power_dbm, 1, within<0, 20>)},
    {0x0130, NUMBER(ssid_broadcast, 1, within<0, 1>)},
    {0x0132, {}, write_antenna<transmitting>, parse_antenna},
    {0x0132, {}, write_antenna<receiving>},
    {uap_tlv_forwarding, NUMBER(packet_forwarding, 1, within<0, 15>)},
    {0x0155, NUMBER(max_stations, 2, within<0, UAP_MOST_STATIONS>)},
    {0x0139, NUMBER(station_age_out, 4, is_age_out)},
    {0x017B, NUMBER(ps_station_age_out, 4, is_age_out)},
    {0x0133, NUMBER(rts_threshold, 2, within<0, dlan_largest_rts>)},
    {0x0146,
     NUMBER(fragmentation_threshold, 2, within<dlan_smallest_fragment, dlan_largest_fragment>)},
    {0x015D, NUMBER(retry_limit, 1, within<0, dlan_most_retries>)},
    {0x0175, NUMBER(pairwise_timeout, 4, is_set)},
    {0x0176, NUMBER(pairwise_retries, 4, is_set)},
    {0x0177, NUMBER(group_timeout, 4, is_set)},
    {0x0178, NUMBER(group_retries, 4, is_set)},
    {0x0138, {}, write_filter, parse_filter},
    {0x012A, {}, write_channel, parse_channel},
    {WLAN_TLV_CHANNEL_BAND, {}, write_channel_list, parse_channel_list},
    {WLAN_TLV_AUTH_TYPE, NUMBER(auth_mode, 1, is_auth_mode)},
    {WLAN_TLV_PROTOCOL, NUMBER(protocol, 2, within<1, 0xFFFF>)},
    {0x0141, {}, write_key_management, parse_key_management},
    {0x0191, {}, write_pairwise<UAP_WPA>, parse_pairwise},
    {0x0191, {}, write_pairwise<UAP_WPA2>},
    {0x0192, {}, write_group_cipher, parse_group_cipher},
    {0x0164, NUMBER(rsn_replay_protection, 1, within<0, 1>, only_with_wpa)},
    {WLAN_TLV_PASSPHRASE, {}, write_passphrase, parse_passphrase},
    {0x0147, NUMBER(group_rekey_seconds, 4, within<0, 86399>, only_with_wpa)},
    {0x013B, {}, write_wep_key<0>, parse_wep_key},
    {0x013B, {}, write_wep_key<1>},
    {0x013B, {}, write_wep_key<2>},
    {0x013B, {}, write_wep_key<3>},
    {WIFI_ELEMENT_HT_CAPABILITIES, {}, write_ht_capabilities, parse_ht_capabilities},
    {0x0170, NUMBER(mgmt_forwarding_mask, 4, is_set)},
    {0x0198, NUMBER(coexistence, 1, within<0, 1>)},
    {WIFI_ELEMENT_VENDOR, {}, write_wmm, parse_wmm},
    {0x0131, NUMBER(preamble, 1, never)},  // only comes back
};

#undef NUMBER

void write_value(const config_tlv &tlv, const config_rec &config, byte_writer &out)
{
    const number_field &field = tlv.number;
    if (tlv.write) {
        tlv.write(config, out);
        return;
    }
    std::uint32_t value = read_number(config, field);
    // A number that fails writes nothing, and the caller takes the empty value as a sign to leave
    // the TLV out.
    if (field.is_valid(value) && (!field.only_with_wpa || has_wpa(config)))
        write_le(out, value, field.wire_width);
}

}  // namespace

// The largest positive number of its width is out of range for each field but the protocol.
dlan_uap_bss_config_rec wosl_uap_cfg_init()
{
    // 0 already means unset for the address, name, rates, channels, ciphers and keys, so these
    // need no filler.
    config_rec config{};
    // The shift fits the filler to the field: 0x7FFFFFFF moved right by 24, 16 or 0 bits gives
    // 0x7F, 0x7FFF or 0x7FFFFFFF for widths 1, 2 and 4.
    for (const config_tlv &tlv : tlvs)
        if (tlv.number.width != 0)
            write_number(config, tlv.number, uap_unset >> (32 - 8 * tlv.number.width));
    // The filler 0x7FFF would lie within 1 to 0xFFFF and be sent, and has_wpa() would find its
    // bits in it.
    config.protocol = 0;
    // These fields have writers of their own, so the loop passed them by. Each filler fails its
    // writer's test: above 1, above 2, and neither 0 nor UAP_UAPSD.
    config.tx_antenna = config.rx_antenna = 0x7F;
    config.filter_mode = 0x7FFF;
    config.qos_info = 0x7F;
    return config;
}

void wlan_uap_write_config(byte_writer &out, const dlan_uap_bss_config_rec &config)
{
    // Room for a full channel list. It is used again for each TLV, so the value of any new one has
    // to fit, too.
    std::array<std::uint8_t, wlan_channel_band_size * std::size(config_rec{}.channels)> buffer;
    for (const config_tlv &tlv : tlvs) {
        byte_writer value{buffer};
        write_value(tlv, config, value);
        if (value.size() != 0)
            wlan_append_tlv(out, tlv.type, value.written());
    }
}

dlan_uap_bss_config_rec wlan_uap_parse_bss_config(byte_reader in)
{
    // Begins with zeros, not with the fillers. 0 is in range for many numbers, so a parsed record
    // that is sent back sets those as well.
    config_rec config{};
    wlan_visit_tlvs(in.rest(), [&](std::uint16_t type, byte_span value) {
        // Finds the first entry of the type. Types that the table doesn't have are skipped.
        auto tlv = std::ranges::find(tlvs, type, &config_tlv::type);
        byte_reader value_in{value};
        if (tlv == std::end(tlvs))
            return;
        if (tlv->parse)
            tlv->parse(value_in, config);
        else
            write_number(config, tlv->number, read_le(value_in, tlv->number.wire_width));
    });
    return config;
}
