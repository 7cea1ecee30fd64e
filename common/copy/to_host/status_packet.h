// status_packet.h: the status packets that a copy sends to a host. copy_to_host.h has their layout.
#pragma once

#include <array>
#include <cstdint>

#include "common/copy/to_host/copy_to_host.h"

// Makes the next packet, and numbers it: the first is 1. Only for the thread that sends them.
std::array<std::uint8_t, cth_status_size> cth_make_status_packet(cth_status status);
