// tkip.h: the two functions that TKIP puts around RC4: the mixing of a key for each frame, and the
// message check "Michael".
#pragma once

#include <array>

#include "machine/network/packets.h"

namespace machine {

using rc4_key = std::array<std::uint8_t, 16>;
using michael_code = std::array<std::uint8_t, 8>;

// `temporal_key` has 16 bytes, and `counter` 48 bits.
rc4_key tkip_mix(frame_view temporal_key, const mac_address &transmitter, std::uint64_t counter);

// `key` has 8 bytes.
michael_code michael(frame_view key, frame_view message);

}  // namespace machine
