// hex.h: bytes written as hexadecimal digits, as standards and records of packets print them.
// Blanks between them are left out.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

inline std::vector<std::uint8_t> from_hex(std::string_view text)
{
    std::string digits{text};
    std::erase(digits, ' ');
    std::vector<std::uint8_t> bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    return bytes;
}
