// wfd_parts.h: what the sources of Wi-Fi Direct share.
#pragma once

#include "common/network/wifi/w5j2/wifi_direct/host_command.h"

// Sends a parameter as a TLV, and returns the TLV's value in the answer. `name` is for the log.
// `spare` bytes more make room for a longer answer.
std::optional<std::vector<std::uint8_t>> wfd_exchange_parameter(wfd_action action,
                                                                std::uint16_t type, byte_span value,
                                                                const char *name,
                                                                std::size_t spare = 0);
