// value_table.h: numbers in the web's table of values that the site's code looks at.
#pragma once

#include <cstdint>

// Of OID_NETWORK_IPV4_CONFIG_METHOD.
constexpr std::uint32_t ipv4_manual = 1;
constexpr std::uint32_t ipv4_automatic = 2;
