// driver_buffers.h: frame buffers in memory that devices can reach, unlike lwIP's own.
#pragma once

#include <memory>

#include "kits/board/cpu.h"
#include "kits/tcpip/interface.h"

struct tm_driver_buffer {
    alignas(cpu_cache_line_size) std::uint8_t bytes[TM_DRIVER_BUFFER_SIZE];
    tm_driver_buffer *next_free;
};

namespace tcpip {

struct driver_buffer_releaser {
    void operator()(tm_driver_buffer *buffer) const { tcpip_free_driver_buffer(buffer); }
};
using driver_buffer_owner = std::unique_ptr<tm_driver_buffer, driver_buffer_releaser>;

}  // namespace tcpip
