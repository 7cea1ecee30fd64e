#include "common/network/wifi/frames/security_elements.h"

#include <algorithm>
#include <array>

#include "common/network/wifi/frames/elements.h"

namespace {

constexpr std::uint32_t rsn_oui = 0x000FAC00, wpa_oui = 0x0050F200;
constexpr std::uint16_t version = 1;
constexpr std::size_t pmkid_length = 16;

struct suite {
    std::uint8_t number;
    std::uint32_t bit;
};
constexpr suite ciphers[] = {{4, WIFI_CIPHER_CCMP},
                             {2, WIFI_CIPHER_TKIP},
                             {5, WIFI_CIPHER_WEP104},
                             {1, WIFI_CIPHER_WEP40},
                             {0, WIFI_CIPHER_NONE}};
constexpr suite rsn_key_mgmts[] = {{1, WIFI_KEY_MGMT_8021X}, {2, WIFI_KEY_MGMT_PSK}};
constexpr suite wpa_key_mgmts[] = {
    {1, WIFI_KEY_MGMT_8021X}, {2, WIFI_KEY_MGMT_PSK}, {0, WIFI_KEY_MGMT_WPA_NONE}};

std::uint32_t oui_of(std::uint32_t protocol)
{
    return protocol == WIFI_PROTOCOL_RSN ? rsn_oui : wpa_oui;
}

std::span<const suite> key_mgmts_of(std::uint32_t protocol)
{
    if (protocol == WIFI_PROTOCOL_RSN)
        return rsn_key_mgmts;
    return wpa_key_mgmts;
}

std::uint32_t read_suite(byte_reader &in, std::uint32_t oui, std::span<const suite> known)
{
    std::uint32_t selector = in.be32();
    auto found =
        std::ranges::find_if(known, [=](const suite &s) { return (oui | s.number) == selector; });
    return found == known.end() ? 0 : found->bit;
}

std::uint32_t read_suites(byte_reader &in, std::uint32_t oui, std::span<const suite> known)
{
    std::uint32_t set = 0;
    std::size_t count = in.le16();
    if (count == 0 || count * 4 > in.left())
        in.fail();
    while (!in.failed() && count-- > 0)
        set |= read_suite(in, oui, known);
    return set;
}

// The selector of the first suite of `known` that is in the set, or 0 when none is. No selector is
// 0, since the OUI is a part of it.
std::uint32_t selector_of(std::uint32_t set, std::uint32_t oui, std::span<const suite> known)
{
    auto found = std::ranges::find_if(known, [=](const suite &s) { return (s.bit & set) != 0; });
    return found == known.end() ? 0 : oui | found->number;
}

// Every member of the set, after their count.
void write_suites(byte_writer &out, std::uint32_t set, std::uint32_t oui,
                  std::span<const suite> known)
{
    auto is_member = [=](const suite &s) { return (s.bit & set) != 0; };
    out.le16(static_cast<std::uint16_t>(std::ranges::count_if(known, is_member)));
    for (const suite &s : known) {
        if (is_member(s))
            out.be32(oui | s.number);
    }
}

}  // namespace

std::uint32_t wifi_cipher_suite(std::uint32_t protocol, std::uint32_t cipher)
{
    return selector_of(cipher, oui_of(protocol), ciphers);
}

std::optional<wifi_security> wifi_read_security_element(byte_span element)
{
    byte_reader header{element};
    std::uint8_t id = header.u8();
    byte_reader in = header.nested(header.u8());
    bool is_rsn = id == WIFI_ELEMENT_RSN;
    if (!is_rsn && (id != WIFI_ELEMENT_VENDOR || in.be32() != WIFI_VENDOR_WPA))
        return std::nullopt;
    wifi_security found{.protocol = is_rsn ? WIFI_PROTOCOL_RSN : WIFI_PROTOCOL_WPA,
                        .group = is_rsn ? WIFI_CIPHER_CCMP : WIFI_CIPHER_TKIP,
                        .pairwise = is_rsn ? WIFI_CIPHER_CCMP : WIFI_CIPHER_TKIP,
                        .key_mgmt = WIFI_KEY_MGMT_8021X};
    std::uint32_t oui = oui_of(found.protocol);
    if (in.le16() != version || in.failed())
        return std::nullopt;
    if (in.left() > 0)
        found.group = read_suite(in, oui, ciphers);
    if (in.left() > 0)
        found.pairwise = read_suites(in, oui, ciphers);
    if (in.left() > 0)
        found.key_mgmt = read_suites(in, oui, key_mgmts_of(found.protocol));
    // The printer decides nothing by what follows, so an element that is cut off here is still
    // good.
    if (in.left() > 1)
        found.capabilities = in.le16();
    if (is_rsn && in.left() > 1) {
        std::size_t length = in.le16() * pmkid_length;
        if (length <= in.left())
            found.pmkids = in.bytes(length);
    }
    if (in.failed())
        return std::nullopt;
    return found;
}

bool wifi_write_security_element(byte_writer &out, const wifi_security &security)
{
    bool is_rsn = security.protocol == WIFI_PROTOCOL_RSN;
    std::uint32_t oui = oui_of(security.protocol);
    std::uint32_t group = selector_of(security.group, oui, ciphers);
    if (group == 0 || selector_of(security.pairwise, oui, ciphers) == 0 ||
        selector_of(security.key_mgmt, oui, key_mgmts_of(security.protocol)) == 0)
        return false;
    std::array<std::uint8_t, 255> storage;
    byte_writer body{storage};
    if (!is_rsn)
        body.be32(WIFI_VENDOR_WPA);
    body.le16(version);
    body.be32(group);
    write_suites(body, security.pairwise, oui, ciphers);
    write_suites(body, security.key_mgmt, oui, key_mgmts_of(security.protocol));
    if (is_rsn)
        body.le16(security.capabilities);
    wifi_write_element(out, is_rsn ? WIFI_ELEMENT_RSN : WIFI_ELEMENT_VENDOR, body.written());
    return true;
}
