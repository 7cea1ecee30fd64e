// uap_channel.h: where a W5J2 opens the printer's own network when neither the settings nor the
// station decide.
#pragma once

#include <cstdint>

constexpr std::uint8_t wifi_uap_fallback_channel = 11;
