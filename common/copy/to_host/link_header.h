// link_header.h: the status packets that a copy sends to a host. copy_to_host.h has their layout.
#pragma once

#include <array>
#include <cstdint>

#include "common/copy/to_host/copy_to_host.h"

// Numbers the packets from 1 on. For the one thread that sends them.
std::array<std::uint8_t, cth_status_size> cth_make_header(std::uint32_t status);
