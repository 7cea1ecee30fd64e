#include "common/network/wps/attributes.h"

#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::size_t any = 0xFFFF, header_size = 4;
constexpr std::size_t longest_extension = 1024, most_extensions = 10;

// How long an attribute's value may be.
struct rule {
    wps_attribute id;
    std::size_t shortest, longest;

    constexpr rule(wps_attribute i, std::size_t length)
        : id{i}, shortest{length == any ? 0 : length}, longest{length}
    {
    }
    constexpr rule(wps_attribute i, std::size_t least, std::size_t most)
        : id{i}, shortest{least}, longest{most}
    {
    }
};

// Sorted by number.
constexpr rule rules[] = {
    {WPS_AP_CHANNEL, 2},
    {WPS_ASSOC_STATE, 2},
    {WPS_AUTH_TYPE, 2},
    {WPS_AUTH_TYPE_FLAGS, 2},
    {WPS_AUTHENTICATOR, 8},
    {WPS_CONFIG_METHODS, 2},
    {WPS_CONFIG_ERROR, 2},
    {WPS_CONN_TYPE_FLAGS, 1},
    {WPS_CREDENTIAL, any},
    {WPS_ENCR_TYPE, 2},
    {WPS_ENCR_TYPE_FLAGS, 2},
    {WPS_DEV_NAME, any},
    {WPS_DEV_PASSWORD_ID, 2},
    {WPS_E_HASH1, 32},
    {WPS_E_HASH2, 32},
    {WPS_E_SNONCE1, 16},
    {WPS_E_SNONCE2, 16},
    {WPS_ENCR_SETTINGS, any},
    {WPS_ENROLLEE_NONCE, 16},
    {WPS_KEY_WRAP_AUTH, 8},
    {WPS_MAC_ADDR, 6},
    {WPS_MANUFACTURER, any},
    {WPS_MSG_TYPE, 1},
    {WPS_MODEL_NAME, any},
    {WPS_MODEL_NUMBER, any},
    {WPS_NETWORK_INDEX, 1},
    {WPS_NETWORK_KEY, any},
    {WPS_NETWORK_KEY_INDEX, 1},
    {WPS_OOB_PASSWORD, 22, 54},
    {WPS_OS_VERSION, 4},
    {WPS_PUBLIC_KEY, any},
    {WPS_REGISTRAR_NONCE, 16},
    {WPS_REQUEST_TYPE, 1},
    {WPS_RESPONSE_TYPE, 1},
    {WPS_RF_BANDS, 1},
    {WPS_R_HASH1, 32},
    {WPS_R_HASH2, 32},
    {WPS_R_SNONCE1, 16},
    {WPS_R_SNONCE2, 16},
    {WPS_SELECTED_REGISTRAR, 1},
    {WPS_SERIAL_NUMBER, any},
    {WPS_STATE, 1},
    {WPS_SSID, any},
    {WPS_UUID_E, 16},
    {WPS_UUID_R, 16},
    {WPS_VENDOR_EXT, any},
    {WPS_VERSION, 1},
    {WPS_EAP_IDENTITY, any},
    {WPS_SELECTED_CONFIG_METHODS, 2},
    {WPS_PRIMARY_DEV_TYPE, 8},
    {WPS_SECONDARY_DEV_TYPES, 0, 128},
    {WPS_AP_SETUP_LOCKED, 1},
    {WPS_EAP_TYPE, any},
    {WPS_KEY_PROVIDED, 1},
    {WPS_8021X_ENABLED, 1},
    {WPS_REQUESTED_DEV_TYPE, 8},
};
static_assert(std::ranges::is_sorted(rules, {}, &rule::id));

const rule *rule_of(std::uint16_t id)
{
    const rule *found = std::ranges::lower_bound(rules, id, {}, &rule::id);
    return found != std::end(rules) && found->id == id ? found : nullptr;
}

bool is_good_wfa_ext(byte_reader in)
{
    while (in.left() >= 2) {
        std::uint8_t id = in.u8(), length = in.u8();
        if (length > in.left())
            break;
        bool is_byte = id == WPS_WFA_VERSION2 || id == WPS_WFA_KEY_SHAREABLE ||
                       id == WPS_WFA_REQUEST_TO_ENROLL || id == WPS_WFA_SETTINGS_DELAY;
        if ((is_byte && length != 1) || (id == WPS_WFA_REGISTRAR_METHODS && length != 2))
            return false;
        in.skip(length);
    }
    return true;
}

// `others` counts the extensions of other vendors.
bool is_good_extension(byte_span value, std::size_t &others)
{
    if (value.size() <= 2)
        return true;
    byte_reader in{value};
    if (in.be24() == wps_wfa_vendor)
        return is_good_wfa_ext(in);
    ++others;
    return value.size() <= longest_extension && others <= most_extensions;
}

// A hash of a key (20) | a password id (2) | the password (16 to 32), which one id does without
bool is_good_oob_password(byte_span value)
{
    constexpr std::size_t id_at = 20, shortest_with_password = 38;
    constexpr std::uint16_t connection_handover = 7;
    return value.size() >= shortest_with_password ||
           byte_reader{value.subspan(id_at)}.be16() == connection_handover;
}

bool is_good(std::uint16_t id, byte_span value, std::size_t &extensions)
{
    const rule *known = rule_of(id);
    if (!known)
        return true;
    if (value.size() < known->shortest || value.size() > known->longest)
        return false;
    if (id == WPS_SECONDARY_DEV_TYPES)
        return value.size() % 8 == 0;
    if (id == WPS_OOB_PASSWORD)
        return is_good_oob_password(value);
    return id != WPS_VENDOR_EXT || is_good_extension(value, extensions);
}

}  // namespace

byte_span wps_parse_attr::operator[](wps_attribute id) const
{
    // The last one counts.
    auto found = std::find_if(entries_.rbegin(), entries_.rend(),
                              [=](const entry &known) { return known.id == id; });
    return found == entries_.rend() ? byte_span{} : found->value;
}

std::uint32_t wps_parse_attr::number(wps_attribute id) const
{
    std::uint32_t value = 0;
    for (std::uint8_t byte : (*this)[id])
        value = value << 8 | byte;
    return value;
}

int wps_parse_msg(byte_span message, wps_parse_attr &attributes)
{
    constexpr int overrun = 619, refused = 643;  // how the log names these faults
    attributes = {};
    std::size_t position = 0, extensions = 0;
    std::uint16_t last = 0;
    while (position < message.size()) {
        byte_span rest = message.subspan(position);
        if (rest.size() < header_size) {
            WIFI_LOG(LOG_INFO, "WPS: Invalid message - %lu bytes remaining\n", rest.size());
            return -1;
        }
        byte_reader in{rest};
        std::uint16_t id = in.be16(), length = in.be16();
        if (length > in.left()) {
            // Some access points send a byte too many after the network's key. Then what is read
            // here isn't a number of wps_attribute, which all begin with 0x10.
            if (id >> 8 != 0x10 && last == WPS_NETWORK_KEY) {
                ++position;
                last = 0;
                continue;
            }
            WIFI_LOG(LOG_INFO, "<WPSs>%s %d\n", __func__, overrun);
            return -1;
        }
        if (id == 0 && length == 0 &&
            std::ranges::all_of(in.rest(), [](std::uint8_t byte) { return byte == 0; }))
            return 0;
        byte_span value = in.bytes(length);
        if (!is_good(id, value, extensions)) {
            WIFI_LOG(LOG_INFO, "<WPSs>%s %d\n", __func__, refused);
            return -1;
        }
        if (id == WPS_CREDENTIAL && attributes.credentials_.size() < wps_most_credentials)
            attributes.credentials_.push_back(value);
        if (rule_of(id))
            attributes.entries_.push_back({id, value});
        last = id;
        position += header_size + length;
    }
    return 0;
}

void wps_message::put(wps_attribute id, byte_span value)
{
    std::array<std::uint8_t, header_size> header;
    byte_writer out{header};
    out.be16(id);
    out.be16(static_cast<std::uint16_t>(value.size()));
    bytes_.insert(bytes_.end(), header.begin(), header.end());
    bytes_.insert(bytes_.end(), value.begin(), value.end());
}

void wps_message::put_text(wps_attribute id, std::string_view text)
{
    put(id, as_byte_span(text.empty() ? " " : text));
}

void wps_message::put_u16(wps_attribute id, std::uint16_t value)
{
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(value >> 8),
                                  static_cast<std::uint8_t>(value)};
    put(id, bytes);
}

void wps_message::put_u32(wps_attribute id, std::uint32_t value)
{
    const std::uint8_t bytes[] = {
        static_cast<std::uint8_t>(value >> 24), static_cast<std::uint8_t>(value >> 16),
        static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
    put(id, bytes);
}

void wps_message::put_wfa_ext(byte_span subelements)
{
    constexpr std::size_t vendor_size = 3;
    constexpr std::uint8_t version_2[] = {WPS_WFA_VERSION2, 1, 0x20};
    std::vector<std::uint8_t> extension(vendor_size + sizeof version_2 + subelements.size());
    byte_writer out{extension};
    out.be24(wps_wfa_vendor);
    out.bytes(version_2);
    out.bytes(subelements);
    put(WPS_VENDOR_EXT, extension);
}

std::vector<std::uint8_t> wps_ie_wrap(byte_span attributes)
{
    constexpr std::size_t longest = 0xFF - wps_vendor_size;
    std::vector<std::uint8_t> elements;
    while (!attributes.empty()) {
        byte_span piece = attributes.first(std::min(attributes.size(), longest));
        std::array<std::uint8_t, wifi_max_element> element;
        byte_writer out{element};
        out.u8(WIFI_ELEMENT_VENDOR);
        out.u8(static_cast<std::uint8_t>(wps_vendor_size + piece.size()));
        out.be32(WIFI_VENDOR_WPS);
        out.bytes(piece);
        elements.insert(elements.end(), out.written().begin(), out.written().end());
        attributes = attributes.subspan(piece.size());
    }
    return elements;
}

std::vector<std::uint8_t> wps_ie_wrap_registrar(wps_message attributes)
{
    // Behind all others: some computers refuse an element where an attribute follows this one.
    constexpr std::uint8_t authorized_macs[] = {
        WPS_WFA_AUTHORIZED_MACS, 6, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    attributes.put_wfa_ext(authorized_macs);
    return wps_ie_wrap(attributes.bytes());
}
