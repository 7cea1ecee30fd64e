#include "kits/tcpip/ethernet/driver_buffers.h"

#include <utility>

namespace {

// Enough for the receive and transmit rings of three interfaces.
constexpr std::size_t buffer_count = 256;

struct {
    std::array<tm_driver_buffer, buffer_count> buffers;
    std::size_t ever_used;  // the buffers behind these have never been handed out
    tm_driver_buffer *first_free;
} pool;

}  // namespace

std::uint8_t *tcpip_get_driver_buffer(tm_driver_buffer **buffer, int length)
{
    *buffer = nullptr;
    if (length > TM_DRIVER_BUFFER_SIZE)
        return nullptr;
    if (pool.first_free)
        *buffer = std::exchange(pool.first_free, pool.first_free->next_free);
    else if (pool.ever_used < buffer_count)
        *buffer = &pool.buffers[pool.ever_used++];
    return *buffer ? (*buffer)->bytes : nullptr;
}

void tcpip_free_driver_buffer(tm_driver_buffer *buffer)
{
    if (buffer)
        buffer->next_free = std::exchange(pool.first_free, buffer);
}
