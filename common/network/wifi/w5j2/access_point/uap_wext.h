// uap_wext.h: requests of the Linux wireless extensions to the printer's own network. Each changes
// or reads its configuration.
#pragma once

#include <span>

#include "common/network/wifi/w5j2/ioctls/station_wext.h"

// What wosl_wireless_request() (../card/card.h) does for this interface.
std::span<const wext_row> wosl_uap_wext_rows();
// In MHz; 0 for a channel that the band hasn't.
std::uint32_t wosl_uap_channel_to_freq(unsigned channel, bool is_5ghz);
