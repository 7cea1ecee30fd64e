#include "kits/tcpip/addressing/domain_name.h"

#include <algorithm>

namespace tcpip {
namespace {

constexpr std::size_t longest_label = 63;
// A DHCP option holds 255 bytes: 3 before the name, which is 2 bytes longer when encoded.
constexpr std::size_t longest_name = 255 - 3 - 2;

}  // namespace

std::vector<std::uint8_t> encode_domain_name(std::string_view name)
{
    if (name.size() > longest_name)
        return {};
    bool is_partial = name.find('.') == name.npos;
    std::vector<std::uint8_t> encoded;
    while (!name.empty()) {
        std::string_view label = name.substr(0, name.find('.'));
        if (label.empty() || label.size() > longest_label)
            return {};
        encoded.push_back(static_cast<std::uint8_t>(label.size()));
        encoded.insert(encoded.end(), label.begin(), label.end());
        name.remove_prefix(std::min(label.size() + 1, name.size()));
    }
    if (!is_partial)
        encoded.push_back(0);
    return encoded;
}

std::string read_domain_name(byte_reader &in)
{
    std::string name;
    while (in.left() != 0) {
        std::size_t length = in.u8();
        if (length == 0)
            break;
        if (!name.empty())
            name += '.';
        name += in.text(length);
    }
    return name;
}

}  // namespace tcpip
