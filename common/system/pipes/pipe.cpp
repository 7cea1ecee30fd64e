/*
 * Moves bytes from a port to whoever reads the pipe. read_port() empties `early` before it asks
 * the port, read_inflated() unpacks what comes from there while `gzip` is set, and pipe_read()
 * hands out `held` before anything newer. pipe_look() fills `held` ahead of the reader, and
 * agPipeRewind() puts bytes back in front of it. Once `damaged` is set, read_some() reports the
 * end until pipe_recover() clears the flag. Writes pass by all this and go straight to the port.
 */
#include "common/system/pipes/pipe.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/files/archives/z_memory.h"
#include "kits/kernel/kernel.h"

struct gzip_stream {
    z_stream z = z_stream_in_memory();
    bool between_members = false;  // after the end of one, before the next, if there is one
    std::uint8_t input[1024];
};

namespace {

constexpr std::uint32_t spare_bytes = 256;
constexpr std::uint32_t write_ticks = 8000;  // for a host that doesn't read

constexpr int end_of_data = -1;

int read_port(connmgr_pipe &pipe, void *buffer, std::uint32_t length, std::uint32_t ticks)
{
    if (std::uint32_t count = pipe.early.take(buffer, length))
        return static_cast<int>(count);
    if (!pipe.port.read)
        return end_of_data;
    int got = pipe.port.read(pipe.port.context, buffer, length, ticks);
    pipe.host.count_came(static_cast<std::size_t>(std::max(got, 0)));
    return got == port_timed_out ? 0 : got;
}

// What follows the compressed data comes as it is.
void stop_inflating(connmgr_pipe &pipe)
{
    if (!pipe.gzip)
        return;
    // The unread input is older than what `early` still holds, so it goes in front. If that fails,
    // the stream has a gap, and what follows can't be used.
    if (!pipe.early.put_before(pipe.gzip->z.next_in, pipe.gzip->z.avail_in))
        pipe.damaged = true;
    inflateEnd(&pipe.gzip->z);
    mem_delete(pipe.gzip);
    pipe.gzip = nullptr;
}

int read_inflated(connmgr_pipe &pipe, void *buffer, std::uint32_t length, std::uint32_t ticks)
{
    gzip_stream &gzip = *pipe.gzip;
    gzip.z.next_out = static_cast<Bytef *>(buffer);
    gzip.z.avail_out = length;
    // Goes on until at least one byte is out, since a gzip header can use up input without giving
    // any, and a return of 0 has to mean a time-out.
    while (gzip.z.avail_out == length) {
        if (gzip.z.avail_in == 0) {
            int got = read_port(pipe, gzip.input, sizeof gzip.input, ticks);
            if (got <= 0)
                return got;
            gzip.z.next_in = gzip.input;
            gzip.z.avail_in = static_cast<uInt>(got);
        }
        // Members that follow each other are joined. Any other first byte ends the compressed
        // part, and goes back to `early` with the rest, to be read unchanged.
        if (gzip.between_members && *gzip.z.next_in != gzip_magic[0]) {
            stop_inflating(pipe);
            return read_port(pipe, buffer, length, ticks);
        }
        int status = inflate(&gzip.z, Z_SYNC_FLUSH);
        gzip.between_members = status == Z_STREAM_END;
        if (status == Z_STREAM_END)
            inflateReset(&gzip.z);
        else if (status != Z_OK && status != Z_BUF_ERROR) {
            pipe.damaged = true;
            break;
        }
    }
    std::uint32_t count = length - gzip.z.avail_out;
    return count > 0 ? static_cast<int>(count) : end_of_data;
}

int read_some(connmgr_pipe &pipe, void *buffer, std::uint32_t length, std::uint32_t ticks)
{
    if (pipe.damaged)
        return end_of_data;
    return pipe.gzip ? read_inflated(pipe, buffer, length, ticks)
                     : read_port(pipe, buffer, length, ticks);
}

std::uint32_t ticks_to_wait(int mode)
{
    switch (mode) {
    case pipe_read_at_once:
        return 0;
    case pipe_read_briefly:
        return host_pause_ticks;
    default:
        return host_io_timeout_ticks();
    }
}

const connmgr_port_t &port_of(IOReg *pipe)
{
    return static_cast<connmgr_pipe *>(pipe)->port;
}

// --- operations of the pipe

int pipe_read(IOReg *handle, void *buffer, std::uint32_t length, int mode)
{
    auto &pipe = *static_cast<connmgr_pipe *>(handle);
    auto *target = static_cast<char *>(buffer);
    std::uint32_t patience = ticks_to_wait(mode);
    std::uint32_t last_data = tx_time_get();
    std::uint32_t count = pipe.held.take(target, length);
    int got = 0;
    pipe.host.begin();
    // Only pipe_read_all tries to fill the buffer. The other modes return with the first piece:
    // with 100 bytes held and 1000 asked for, they return 100 without asking the port.
    while (count < length && (count == 0 || mode == pipe_read_all)) {
        std::uint32_t asked = tx_time_get();
        // Patience counts from the last data, so each piece that comes starts it anew. min() keeps
        // the difference from wrapping below 0 once the time has run out.
        std::uint32_t left = patience - std::min(patience, asked - last_data);
        got = read_some(pipe, target + count, length - count, std::min(left, host_pause_ticks));
        std::uint32_t now = tx_time_get();
        if (got > 0) {
            count += static_cast<std::uint32_t>(got);
            last_data = now;
        } else if (got < 0 || now - last_data >= patience) {
            break;
        } else if (now == asked) {
            tx_thread_sleep(1);  // some ports don't wait
        }
    }
    pipe.host.end();
    pipe.position += count;
    return count > 0 ? static_cast<int>(count) : got;
}

using port_write = int (*)(void *context, void *buffer, std::uint32_t length,
                           std::uint32_t timeout);

int write_to_port(IOReg *pipe, port_write write, void *buffer, std::uint32_t length,
                  std::uint32_t ticks)
{
    // A port without this function swallows the data and reports it as sent. Since the buffer is
    // freed here, callers must not touch it after a write.
    if (!write) {
        mem_free(buffer);
        return static_cast<int>(length);
    }
    int sent = write(port_of(pipe).context, buffer, length, ticks);
    pipe->host.count_taken(static_cast<std::size_t>(std::max(sent, 0)));
    return sent;
}

int pipe_write(IOReg *pipe, void *buffer, std::uint32_t length)
{
    return write_to_port(pipe, port_of(pipe).write, buffer, length, write_ticks);
}

int pipe_write_status(IOReg *pipe, void *buffer, std::uint32_t length)
{
    return write_to_port(pipe, port_of(pipe).write_status, buffer, length, write_ticks);
}

int pipe_control(IOReg *pipe, int command, void *argument)
{
    const connmgr_port_t &port = port_of(pipe);
    return port.ioctl ? port.ioctl(port.context, command, argument) : 0;
}

}  // namespace

// --- what is held

bool byte_store::make_room(std::uint32_t before, std::uint32_t after)
{
    if (first_ >= before && capacity_ - last_ >= after)
        return true;
    std::uint32_t size = last_ - first_;
    std::uint32_t needed = before + size + after;
    char *target = memory_;
    // Memory that is large enough is kept, and the bytes only shift within it. Otherwise an empty
    // store asked for 100 bytes gets 1024, since 356 is less, and one asked for 1024 gets 1280.
    if (needed > capacity_) {
        std::uint32_t capacity = std::max(needed + spare_bytes, pipe_look_ahead);
        target = static_cast<char *>(mem_malloc(capacity));
        if (!target)
            return false;
        capacity_ = capacity;
    }
    if (size > 0)
        std::memmove(target + before, memory_ + first_, size);
    if (target != memory_)
        mem_free(memory_);
    memory_ = target;
    first_ = before;
    last_ = before + size;
    return true;
}

bool byte_store::put_before(const void *bytes, std::uint32_t count)
{
    if (!make_room(count, 0))
        return false;
    first_ -= count;
    std::memcpy(memory_ + first_, bytes, count);
    return true;
}

bool byte_store::put_after(const void *bytes, std::uint32_t count)
{
    if (!make_room(0, count))
        return false;
    std::memcpy(memory_ + last_, bytes, count);
    last_ += count;
    return true;
}

std::uint32_t byte_store::take(void *buffer, std::uint32_t length)
{
    std::uint32_t count = std::min(length, last_ - first_);
    if (count > 0)
        std::memcpy(buffer, memory_ + first_, count);
    first_ += count;
    return count;
}

void byte_store::reset()
{
    clear();
    // The limit is 1280, just what make_room() allocates below for a whole look-ahead, so the next
    // reset keeps that memory.
    if (capacity_ <= pipe_look_ahead + spare_bytes)
        return;
    mem_free(std::exchange(memory_, nullptr));
    capacity_ = first_ = last_ = 0;
    make_room(0, pipe_look_ahead);  // if that fails, the next put tries again
}

// --- pipes

connmgr_pipe::connmgr_pipe(const connmgr_port_t &port)
    : IOReg{.type = port.type,
            .read = pipe_read,
            .write = pipe_write,
            .write_status = pipe_write_status,
            .control = pipe_control},
      port{port}
{
}

connmgr_pipe::~connmgr_pipe()
{
    stop_inflating(*this);
}

int pipe_look(connmgr_pipe &pipe)
{
    char buffer[pipe_look_ahead];
    auto held = static_cast<std::uint32_t>(pipe.held.view().size());
    // A full look-ahead returns 0 like a silent port, so something must be taken or dropped before
    // more can come. With 1000 bytes held, at most 24 are added.
    if (held >= sizeof buffer)
        return 0;
    int got = read_some(pipe, buffer, sizeof buffer - held, 0);
    if (got > 0 && !pipe.held.put_after(buffer, static_cast<std::uint32_t>(got))) {
        pipe.damaged = true;
        return end_of_data;
    }
    if (got > 0)
        pipe.newest_size = static_cast<std::size_t>(got);
    return got;
}

bool pipe_inflate(connmgr_pipe &pipe)
{
    pipe.gzip = new (mem_system) gzip_stream;
    if (!pipe.gzip)
        return false;
    if (inflateInit2(&pipe.gzip->z, gzip_window) != Z_OK) {
        stop_inflating(pipe);
        return false;
    }
    // These bytes were held as they came, still compressed. They go to the front of `early` to be
    // read again, this time through read_inflated(), and leave `held` only after the copy has
    // succeeded.
    std::string_view begin = pipe.held.view();
    if (!pipe.early.put_before(begin.data(), static_cast<std::uint32_t>(begin.size())))
        return false;
    pipe.held.clear();
    return true;
}

void pipe_recover(connmgr_pipe &pipe)
{
    stop_inflating(pipe);
    pipe.damaged = false;
}

int pipe_write_briefly(IOReg *pipe, void *buffer, std::uint32_t length)
{
    return write_to_port(pipe, port_of(pipe).write, buffer, length, host_pause_ticks);
}

bool pipe_wait_until_sent(IOReg *pipe, std::uint32_t longest_ms)
{
    // The number itself travels in the pointer, so a port must not dereference it. Without an
    // ioctl, pipe_control() returns 0, and this reports true at once.
    auto *argument = reinterpret_cast<void *>(std::uintptr_t{longest_ms});
    return pipe->control(pipe, pipe_wait_for_writes, argument) == 0;
}

void agPipeRewind(IOReg *handle, const void *bytes, std::uint32_t count)
{
    if (!bytes || count == 0)
        return;
    auto &pipe = *static_cast<connmgr_pipe *>(handle);
    // After reading 100 bytes and putting back 30, `position` is 70. Each call puts its bytes in
    // front of those held, so several pieces must come back in reverse order, the last one first.
    pipe.position -= count;
    if (!pipe.held.put_before(bytes, count)) {
        // Without memory, drop it all: the rest would start in mid-stream.
        pipe.held.clear();
        pipe.damaged = true;
    }
}
