#include "common/network/http_console/capture.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/outbuf.h"
#include "common/base/memory/memory.h"
#include "common/network/http_console/log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t ring_size = 16384;

struct {
    tx_mutex lock;
    char ring[ring_size];
    std::uint32_t next;
    bool wrapped;
} capture;

void dbghttp_capture(const char *data, std::uint32_t length, void *)
{
    mutex_guard guard{capture.lock};
    for (; length > 0; --length) {
        capture.ring[capture.next++] = *data++;
        if (capture.next == ring_size) {
            capture.next = 0;
            capture.wrapped = true;
        }
    }
}

// Takes the text out, the oldest first. Returns null when there is none, or no memory for it.
mem_owner<char> take_text(std::uint32_t *length)
{
    // Allocated before the lock is taken, since the console's output waits for that lock.
    mem_owner<char> text{static_cast<char *>(mem_malloc_for_dma(mem_system, ring_size))};
    mutex_guard guard{capture.lock};
    *length = capture.wrapped ? ring_size : capture.next;
    if (*length == 0 || !text)
        return nullptr;
    char *end = text.get();
    if (capture.wrapped)
        end = std::copy(capture.ring + capture.next, std::end(capture.ring), end);
    std::copy(capture.ring, capture.ring + capture.next, end);
    capture.next = 0;
    capture.wrapped = false;
    return text;
}

}  // namespace

void dbghttp_capture_start()
{
    tx_status status = tx_mutex_create(capture.lock, "HTTP Console", false);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    dbg_outbuf_add_receiver(dbghttp_capture, nullptr);
}

std::uint32_t dbghttp_send_capture(http_request_t request)
{
    std::uint32_t length;
    mem_owner<char> text = take_text(&length);
    if (!text)
        return 0;
    if (http_resource_send_data(request, text.get(), length) == 0)
        text.release();
    else
        DBGHTTP_LOG(LOG_INFO, "resource send data failed, possible network shutdown!\n");
    return length;
}
