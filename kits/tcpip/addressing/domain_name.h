// domain_name.h: names as DHCP options hold them: each label behind its length, uncompressed.
#pragma once

#include <string>
#include <vector>

#include "common/base/bytes/byte_reader.h"

namespace tcpip {

// A name without a dot is partial, and lacks the empty label at its end (RFC 4702). Gives nothing
// for a name that can't be encoded.
std::vector<std::uint8_t> encode_domain_name(std::string_view name);
// Reads up to the empty label, or the end.
std::string read_domain_name(byte_reader &in);

}  // namespace tcpip
