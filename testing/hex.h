// hex.h: bytes written as hexadecimal digits, as standards and records of packets print them.
// Blanks between them are left out.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "common/base/text/str.h"

inline std::vector<std::uint8_t> from_hex(std::string_view text)
{
    std::vector<std::uint8_t> bytes(text.size());
    int count =
        hex_to_bytes(std::string{text}.c_str(), bytes.data(), static_cast<int>(bytes.size()));
    bytes.resize(static_cast<std::size_t>(count));
    return bytes;
}
