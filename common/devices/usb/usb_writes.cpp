/*
 * Queues what the printer sends to the host and feeds it to the controller in chunks, one at a
 * time for each IN endpoint. usb2write() takes over a buffer and appends it; each finished chunk
 * reports to usb_dev_chunk_was_sent(), which starts the next. A write leaves its queue when its
 * last chunk has gone, when it expires or when the endpoint is flushed. The queues are shared
 * between threads and guarded by usb_lock(), which the functions of the last section expect to be
 * held already.
 */
#include "common/devices/usb/usb_writes.h"

#include <cstring>
#include <list>
#include <optional>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_log.h"
#include "common/devices/usb/usb_registers.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t chunk_size = dtd_longest;
// 16447 bytes left go as one chunk, but 16448 as 16384 and 64.
constexpr std::uint32_t smallest_last_chunk = 64;  // a shorter rest joins the chunk before it
constexpr std::uint32_t awake_for_chunk_ms = 40;

struct queued_write {
    mem_owner<std::uint8_t> buffer;
    std::uint32_t size;
    std::optional<std::uint32_t> expiry;  // in ticks since the start
    std::uint32_t given = 0;              // bytes that the controller has got
};

// While `is_busy` is set, `writes` isn't empty: its first entry owns the memory that the
// controller is reading.
struct in_endpoint {
    bool is_enabled = false;
    bool no_zero_length = false;
    bool is_busy = false;  // with a chunk of the first write
    // Never destroyed: at the program's exit no thread is left that could free the buffers.
    std::list<queued_write> &writes = *new std::list<queued_write>;
} EPInStorage[usb_dc_endpoints];

// A bit for each IN endpoint: set when its last write has gone, cleared by whoever waits for that.
tx_event_flags sent_flags{.name = "USBSentFlags"};

// May be called after any change, as it does nothing when the endpoint is off, busy or has no
// writes. If the controller refuses the chunk, `given` stays as it is and a later call tries the
// same bytes again.
void usb_dev_send_next_chunk(unsigned number)
{
    in_endpoint &in = EPInStorage[number];
    if (in.writes.empty())
        tx_event_flags_set(sent_flags, 1u << number, TX_OR);
    if (!in.is_enabled || in.is_busy || in.writes.empty())
        return;
    queued_write &write = in.writes.front();
    std::uint32_t left = write.size - write.given;
    bool is_last = left < chunk_size + smallest_last_chunk;
    std::uint32_t chunk = is_last ? left : chunk_size;
    // An empty packet between two chunks would look to the host like the end of the data, so only
    // the last chunk may have one.
    usb_dc_set_zlt(number, !is_last || in.no_zero_length);
    pwr_mgr_request_state(pwr_mgr_io_wake(awake_for_chunk_ms));
    if (usb_dc_send(number, write.buffer.get() + write.given, chunk) == usb_dc_ok) {
        in.is_busy = true;
        write.given += chunk;
    }
}

// Then goes on with the next write, if one is left.
template <typename Condition>
void drop_writes(unsigned number, Condition is_dropped)
{
    in_endpoint &in = EPInStorage[number];
    // The transfer is cancelled before its write is removed, because removing it frees the buffer.
    if (in.is_busy && is_dropped(in.writes.front())) {
        usb_dc_cancel_transfer(number, usb_in);
        in.is_busy = false;
    }
    in.writes.remove_if(is_dropped);
    usb_dev_send_next_chunk(number);
}

void usb_dev_drop_expired(unsigned number)
{
    std::uint32_t now = tx_time_get();
    drop_writes(number, [=](const queued_write &write) {
        // The signed difference stays right when the tick counter wraps: with an expiry of
        // 0xFFFFFFF0 and a present of 0x10 it is 32, so the write has expired.
        return write.expiry && static_cast<std::int32_t>(now - *write.expiry) > 0;
    });
}

// Returns null when there was no memory for `timeout` ticks.
mem_owner<std::uint8_t> aligned_copy(const void *data, std::uint32_t size, std::uint32_t timeout)
{
    // Always leaves room beyond the data, and gives a size of 0 one unit too.
    std::uint32_t bytes = (size / usb_dc_alignment + 1) * usb_dc_alignment;  // whole cache lines
    for (std::uint32_t waited = 0;; ++waited) {
        mem_owner<std::uint8_t> copy{
            static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, bytes))};
        if (copy)
            std::memcpy(copy.get(), data, size);
        if (copy || waited >= timeout)
            return copy;
        tx_thread_sleep(1);
    }
}

}  // namespace

// Returns once the write is queued, not when it has been sent. A `timeout` of 0 means that the
// queued write never expires, but that memory for a copy is tried for only once. The buffer is
// gone for the caller in any case, also after an error.
int usb2write(mem_owner<std::uint8_t> buffer, std::uint32_t length, std::uint32_t timeout,
              unsigned endpointNum)
{
    DBG_ASSERT(endpointNum > 0 && endpointNum < usb_dc_endpoints);
    // Done before the lock is taken, since the copy may sleep while it waits for memory.
    if (!usb_dc_is_aligned(buffer.get())) {
        buffer = aligned_copy(buffer.get(), length, timeout);
        if (!buffer)
            return usb_timed_out;
    }
    mutex_guard guard{usb_lock()};
    if (!usb_dev_cable_connected()) {
        USB_LOG(LOG_DEBUG, "USB_usbdevice: <==usb2write CONIO_CONERR\n");
        usb_dev_flush_in(endpointNum);
        usb_dev_request_bus_restart();
        return CONIO_CONERR;
    }
    EPInStorage[endpointNum].writes.push_back(
        {std::move(buffer), length,
         timeout ? std::optional{tx_time_get() + timeout} : std::nullopt});
    usb_dev_drop_expired(endpointNum);  // also starts the new write if no other is under way
    return static_cast<int>(length);
}

bool usb_dev_wait_until_sent(unsigned endpoint, std::uint32_t timeout)
{
    std::uint32_t bit = 1u << endpoint, got;
    {
        mutex_guard guard{usb_lock()};
        if (EPInStorage[endpoint].writes.empty())
            return true;
        // Cleared under the same lock as the check, so the last chunk can't finish in between and
        // have its signal wiped out.
        tx_event_flags_set(sent_flags, ~bit, TX_AND);
    }
    return tx_event_flags_get(sent_flags, bit, TX_OR, &got, timeout) == TX_SUCCESS;
}

// Also gives a chunk that the controller refused another try. Endpoint 0 has no queue here.
void usb_dev_write_watchdog()
{
    mutex_guard guard{usb_lock()};
    for (unsigned number = 1; number < usb_dc_endpoints; ++number)
        usb_dev_drop_expired(number);
}

// --- under the lock

void usb_dev_enable_in(unsigned endpoint, std::uint16_t max_packet, usb_endpoint_type type,
                       bool no_zero_length)
{
    usb_dc_init_ep(endpoint, max_packet, usb_in, type, no_zero_length);
    EPInStorage[endpoint].no_zero_length = no_zero_length;
    EPInStorage[endpoint].is_enabled = true;
    usb_dev_send_next_chunk(endpoint);
}

// Marked as disabled first, so that the flush can't start another chunk. The flush also releases
// whoever waits for the endpoint to finish.
void usb_dev_disable_in(unsigned endpoint)
{
    EPInStorage[endpoint].is_enabled = false;
    usb_dev_flush_in(endpoint);
    usb_dc_deinit_ep(endpoint, usb_in);
}

// Must be called only for a chunk under way, as it relies on a first write. A write of 0 bytes is
// complete after its single empty chunk.
void usb_dev_chunk_was_sent(unsigned number)
{
    in_endpoint &in = EPInStorage[number];
    in.is_busy = false;
    if (in.writes.front().given == in.writes.front().size)
        in.writes.pop_front();
    usb_dev_send_next_chunk(number);
}

void usb_dev_flush_in(unsigned endpoint)
{
    drop_writes(endpoint, [](const queued_write &) { return true; });
}

// Counts a write whose last chunk is still under way. An unknown `id` has no data.
bool usb_dev_intf_has_in_data(std::uint16_t id)
{
    const usb_intf_details_t *interface = usb_dev_find_intf(id);
    return interface && !EPInStorage[interface->InNum].writes.empty();
}
