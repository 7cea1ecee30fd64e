// security.cpp: RSN and WPA elements differ in their frame and in the OUI of their suites.
//
//     version (2) | group suite (4) | count (2), pairwise suites | count (2), key managements
//         | capabilities (2), in RSN only
#include "machine/radio/security.h"

#include <algorithm>

#include "common/base/bytes/byte_reader.h"
#include "machine/radio/frames.h"

namespace machine {
namespace {

// The OUI fills the upper three bytes and the lowest is left 0 for the type, so CCMP in RSN is
// 0x000FAC04.
constexpr std::uint32_t wpa2_suites = 0x000FAC00, wpa_suites = 0x0050F200;
constexpr std::uint32_t by_passphrase = 2;
constexpr std::uint16_t element_version = 1;
// The OUI and type in front of a WPA body, which find_vendor_element() leaves in.
constexpr std::size_t wpa_vendor_size = 4;

constexpr struct {
    cipher_suite suite;
    std::uint32_t type;
} suite_types[] = {{cipher_suite::wep40, 1},
                   {cipher_suite::tkip, 2},
                   {cipher_suite::ccmp, 4},
                   {cipher_suite::wep104, 5}};

// The suite must be one of the table's, as the search result is used without a comparison with the
// end.
std::uint32_t selector(cipher_suite suite, std::uint32_t base)
{
    return base | std::ranges::find(suite_types, suite, [](auto &row) { return row.suite; })->type;
}

std::optional<cipher_suite> read_suite(byte_reader &in, std::uint32_t base)
{
    // Another OUI leaves a difference that no type has: 0x0050F204 - 0x000FAC00 is 0x00414604. The
    // four bytes are consumed either way, so an unknown suite doesn't shift what follows.
    std::uint32_t type = in.be32() - base;
    for (auto [suite, known] : suite_types) {
        if (known == type)
            return suite;
    }
    return std::nullopt;
}

security_element read_suites(frame_view body, bool is_wpa2)
{
    std::uint32_t base = is_wpa2 ? wpa2_suites : wpa_suites;
    security_element read{.is_wpa2 = is_wpa2, .pairwise = {}};
    byte_reader in{body};
    in.skip(sizeof element_version);
    // An unknown group suite counts as CCMP, whereas unknown pairwise ones are left out.
    read.group = read_suite(in, base).value_or(cipher_suite::ccmp);
    // The count comes from the sender and may reach 65535; the loop ends as soon as the body does.
    for (unsigned left = in.le16(); left > 0 && !in.failed(); --left) {
        if (auto suite = read_suite(in, base))
            read.pairwise.push_back(*suite);
    }
    // One matching entry is enough, wherever it stands in the list.
    for (unsigned left = in.le16(); left > 0 && !in.failed(); --left)
        read.has_passphrase |= in.be32() == (base | by_passphrase);
    return read;
}

}  // namespace

// The passphrase is written as the only key management, whatever `has_passphrase` says.
bytes write_security_element(const security_element &element)
{
    std::uint32_t base = element.is_wpa2 ? wpa2_suites : wpa_suites;
    bytes body;
    append_le16(body, element_version);
    append_be32(body, selector(element.group, base));
    append_le16(body, element.pairwise.size());
    for (cipher_suite suite : element.pairwise)
        append_be32(body, selector(suite, base));
    append_le16(body, 1);
    append_be32(body, base | by_passphrase);
    bytes whole;
    if (element.is_wpa2) {
        append_le16(body, 0);
        append_element(whole, element_rsn, body);
    } else {
        append_vendor_element(whole, vendor_wpa, body);
    }
    return whole;
}

// RSN wins when both elements are there; the WPA one is then not read.
std::optional<security_element> read_security_element(frame_view elements)
{
    if (auto wpa2 = find_element(elements, element_rsn))
        return read_suites(*wpa2, true);
    if (auto wpa = find_vendor_element(elements, vendor_wpa))
        return read_suites(wpa->subspan(wpa_vendor_size), false);
    return std::nullopt;
}

// Copies the body as it came instead of parsing and writing it again, so suites unknown here and
// capabilities survive. Empty when there is no such element.
bytes copy_security_element(frame_view elements, bool is_wpa2)
{
    std::optional<frame_view> body =
        is_wpa2 ? find_element(elements, element_rsn) : find_vendor_element(elements, vendor_wpa);
    bytes whole;
    if (body)
        append_element(whole, is_wpa2 ? element_rsn : element_vendor, *body);
    return whole;
}

}  // namespace machine
