// net_link.h: what an interface sends its frames over.
#pragma once

#include <cstddef>

constexpr std::size_t net_link_name_size = 32;
// "ethernet", "WLAN" or "uap", the printer's own access point. Returns 0, or -1 for no such link.
int net_link_get_name(unsigned link, char *name, std::size_t size);
