/*
 * Carries a print stream from the firmware's own writers to the parser, through a pipe that looks
 * like a port. Writes gather in one buffer, and full buffers wait in a linked queue until the
 * reader takes them one by one and frees them. Closing queues the last, partly filled buffer and
 * only then connects the pipe. All of this shares one state under one mutex, and
 * internal_page_pipe_init() has to create the pipe before the first close.
 */
#include "common/print/reports/pipe/internal_page_pipe.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/guards.h"

namespace {

// `read` never passes `used`, and `used` never passes BUFFER_SIZE. The bytes of `data` from `used`
// on aren't initialised.
struct page_buffer {
    page_buffer *next = nullptr;
    std::uint32_t used = 0;
    std::uint32_t read = 0;
    std::uint8_t data[BUFFER_SIZE];
};

struct page_pipe {
    tx_mutex lock{.name = "internal_page_pipe_mutex", .inherit = true};
    IOReg *pipe = nullptr;
    bool writing = false;  // from the first write until close
    std::uint32_t total_written = 0;
    std::uint32_t total_read = 0;

    page_buffer *filling = nullptr;
    page_buffer *first_full = nullptr;
    // Points to the link where the next full buffer goes: to first_full while the queue is empty,
    // otherwise to `next` of the last buffer. Appending therefore needs no special case.
    page_buffer **end = &first_full;
    page_buffer *reading = nullptr;
} state;

void queue_filled()
{
    // Bytes count as written only once their buffer is queued, so those in `filling` aren't in the
    // total yet.
    state.total_written += state.filling->used;
    *state.end = state.filling;
    state.end = &state.filling->next;
    state.filling = nullptr;
}

page_buffer *take_full()
{
    page_buffer *buffer = state.first_full;
    if (buffer) {
        // When the last buffer leaves, `end` has to go back to first_full. It would otherwise
        // point into a buffer that the reader is about to free.
        state.first_full = buffer->next;
        if (!state.first_full)
            state.end = &state.first_full;
    }
    return buffer;
}

// Reads within one buffer. A buffer that a read emptied exactly yields 0 to the next read.
std::uint32_t read_some(void *target, std::uint32_t length)
{
    if (!state.reading)
        state.reading = take_full();
    if (!state.reading)
        return 0;
    page_buffer &buffer = *state.reading;
    std::uint32_t left = buffer.used - buffer.read;
    std::uint32_t count = std::min(left, length);
    std::memcpy(target, buffer.data + buffer.read, count);
    buffer.read += count;
    // Only a read that asks for more than is left frees the buffer. With 4096 bytes and reads of
    // 1000, the fifth returns 96 and frees it.
    if (left < length) {
        mem_delete(state.reading);
        state.reading = nullptr;
    }
    return count;
}

// --- operations of the pipe

int internal_page_pipe_read(void *fh, void *buffer, std::uint32_t length, std::uint32_t)
{
    DBG_ASSERT(NULL != fh);
    DBG_ASSERT(NULL != buffer);
    DBG_ASSERT(0 != length);
    mutex_guard guard{state.lock};
    std::uint32_t count = read_some(buffer, length);
    state.total_read += count;
    // 0 means that nothing came this time, and -1 that the stream is over. The end needs all three
    // conditions, since a 0 also comes from an exactly emptied buffer with more queued behind it.
    // The totals run on from stream to stream, and only their equality counts.
    if (count == 0 && !state.writing && state.total_read == state.total_written) {
        dbg_printf("ALL BYTES READ!!\n");
        return -1;
    }
    return static_cast<int>(count);
}

// There is no back channel.
int internal_page_pipe_io_write(void *, void *buffer, std::uint32_t length, std::uint32_t)
{
    DBG_ASSERT(NULL != buffer);
    // The pipe takes over the caller's buffer, so it has to come from the matching allocator. The
    // full length is returned as if it had been sent.
    mem_free(buffer);
    return static_cast<int>(length);
}

int internal_page_pipe_io_cmd(void *fh, int command, void *)
{
    dbg_printf("%s cmd %d, fh 0x%x\n", __func__, command, fh);
    switch (command) {
    case pipe_finished:
        DBG_ASSERT(NULL != fh);
        return 0;
    case pipe_port_id:
        return port_internal_page;
    default:
        dbg_printf("%s UNHANDLED command! %d\n", __func__, command);
        return 0;
    }
}

}  // namespace

void internal_page_pipe_init()
{
    connmgr_port_t port{.read = internal_page_pipe_read,
                        .write = internal_page_pipe_io_write,
                        .ioctl = internal_page_pipe_io_cmd,
                        .context = &state,
                        .type = e_Print};
    state.pipe = connmgr_create_pipe(&port);
}

int internal_page_pipe_write(const void *data, std::uint32_t data_size)
{
    // A write is never split over two buffers, so a larger one could not be stored.
    DBG_ASSERT(BUFFER_SIZE >= data_size);
    mutex_guard guard{state.lock};
    state.writing = true;
    // After 3000 bytes 1096 are free, so another 3000 queue this buffer and start a new one. A
    // buffer that is exactly full stays here until the next write or the close.
    if (state.filling && BUFFER_SIZE - state.filling->used < data_size)
        queue_filled();
    if (!state.filling) {
        state.filling = new (mem_system) page_buffer;
        DBG_ASSERT_TEXT("0", state.filling);
    }
    std::memcpy(state.filling->data + state.filling->used, data, data_size);
    state.filling->used += data_size;
    return 1;
}

int internal_page_pipe_close()
{
    mutex_guard guard{state.lock};
    // From here on the reader may report the end, once it has read all that is queued.
    state.writing = false;
    dbg_printf("%s ", __func__);
    if (state.filling) {
        // Kept for the log, because queue_filled() clears `filling`.
        std::uint32_t size = state.filling->used;
        queue_filled();
        dbg_printf("appending LAST buffer to queue, size %d, total %d\n", size,
                   state.total_written);
    }
    constexpr bool detect_gzip = true;
    // Connected last, so that the parser finds the complete stream when it starts to read.
    PipeConnect(state.pipe, detect_gzip);
    return 1;
}
