#include "interpreter/runtime/channels/echo.h"

#include <cstdio>
#include <cstring>

#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/files/fsi.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/records/list.h"

namespace {

constexpr std::size_t path_size = 256;
constexpr int delete_argument = 1;  // for the device type; none here reads it

struct echo_destination {
    char pathName[path_size];
    std::int32_t buffering;  // bytes of the output buffer, 0 for none
};

bool operator==(const echo_destination &a, const echo_destination &b)
{
    return a.buffering == b.buffering && std::strcmp(a.pathName, b.pathName) == 0;
}

// Delivered, not yet consumed. The bytes are the channel's.
struct echo_piece {
    echo_piece *next;
    const std::uint8_t *buffer;
    std::int32_t length;
    std::uint32_t offset;  // of its first byte, in the channel's stream
    echo_destination destination;
};

// The data lies right behind it. It is never full.
struct channelEchoOutbuf {
    std::int32_t size;
    std::int32_t used;
    std::uint8_t *data;
};

}  // namespace

struct channelEchoState {
    std::uint32_t consumedOffset;  // of the next byte to be consumed
    std::uint32_t inputOffset;     // behind the last delivered byte
    std::int32_t echoing;
    echo_destination next;  // for what is delivered from now on
    echo_destination destination;
    std::int32_t destinationOpen;
    echo_piece *pending;
    int handle;
    channelEchoOutbuf *outbuf;
};

namespace {

void free_first_piece(channelEchoState *state)
{
    echo_piece *piece = state->pending;
    state->pending = piece->next;
    bitfieldFree(piece);
}

void drop_pieces(channelEchoState *state)
{
    while (state->pending)
        free_first_piece(state);
}

bool write_file(channelEchoState *state, const std::uint8_t *data, std::int32_t count)
{
    return count == 0 || FSIwrite(state->handle, data, count) == count;
}

bool write_buffered(channelEchoState *state, const std::uint8_t *data, std::int32_t count)
{
    channelEchoOutbuf *outbuf = state->outbuf;
    while (count > 0) {
        std::int32_t room = outbuf->size - outbuf->used;
        std::int32_t copied = count < room ? count : room;
        std::memcpy(outbuf->data + outbuf->used, data, copied);
        outbuf->used += copied;
        data += copied;
        count -= copied;
        if (outbuf->used == outbuf->size) {
            outbuf->used = 0;
            if (!write_file(state, outbuf->data, outbuf->size))
                return false;
        }
    }
    return true;
}

std::int32_t channelEchoWriteEchoable(channelEchoState *state, const std::uint8_t *data,
                                      std::int32_t count)
{
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Echoing: %u\n", static_cast<unsigned>(count));
    bool is_written =
        state->outbuf ? write_buffered(state, data, count) : write_file(state, data, count);
    if (is_written)
        return 0;
    DBGwarn(DBGIO, "%s:%d: TBD -- post event for overflow\n", __FILE__, __LINE__);
    return -1;
}

std::int32_t channelEchoDestionationOff(channelEchoState *state)
{
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Cleaning up destination: %s\n",
             state->destination.pathName);
    std::int32_t result = 0;
    if (state->outbuf) {
        if (!write_file(state, state->outbuf->data, state->outbuf->used))
            result = -1;
        bitfieldFree(state->outbuf);
        state->outbuf = nullptr;
    }
    if (state->handle >= 0)
        FSIclose(state->handle);
    state->handle = -1;
    state->destinationOpen = 0;
    return result;
}

bool create_outbuf(channelEchoState *state, std::int32_t szOutput)
{
    // Nothing is wrong: every output buffer is announced in these words.
    DBGwarn(DBGIO, "GETTING SCREWED NOW...\n");
    DBGassert(szOutput > 0);
    auto *outbuf =
        static_cast<channelEchoOutbuf *>(bitfieldMalloc(sizeof(channelEchoOutbuf) + szOutput));
    if (!outbuf)
        return false;
    *outbuf = {szOutput, 0, reinterpret_cast<std::uint8_t *>(outbuf + 1)};
    state->outbuf = outbuf;
    return true;
}

// Writes to the end of a file that exists, else to a new one.
std::int32_t open_destination(channelEchoState *state, const echo_destination &destination)
{
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Initializing destination: %s\n", destination.pathName);
    int handle = FSIopen(destination.pathName, 0, FSI_APPEND);
    if (handle == FSI_NOTFOUND)
        handle = FSIopen(destination.pathName, FSI_FILEMODE, FSI_CREATE);
    state->handle = handle < 0 ? -1 : handle;
    if (handle < 0)
        return -1;
    if (destination.buffering && !create_outbuf(state, destination.buffering)) {
        FSIclose(handle);
        state->handle = -1;
        return -1;
    }
    state->destination = destination;
    state->destinationOpen = 1;
    return 0;
}

std::int32_t switch_destination(channelEchoState *state, const echo_destination &destination)
{
    if (state->destinationOpen) {
        if (state->destination == destination)
            return 0;
        channelEchoDestionationOff(state);
    }
    return open_destination(state, destination);
}

// Writes the part of the first piece that is among the next `count` bytes of the stream.
std::int32_t echo_first_piece(channelEchoState *state, std::uint32_t position, std::int32_t count,
                              std::int32_t *written)
{
    echo_piece *piece = state->pending;
    std::int32_t skipped = static_cast<std::int32_t>(position - piece->offset);
    std::int32_t left = piece->length - skipped;
    *written = count < left ? count : left;
    std::int32_t status = switch_destination(state, piece->destination);
    if (status == 0)
        status = channelEchoWriteEchoable(state, piece->buffer + skipped, *written);
    if (status != 0) {
        DBGprint(DBGIO, IO_TRACE_ECHO, "channelEchoWriteEchoable returned status %d\n", status);
        return status;
    }
    std::int32_t done = skipped + *written;
    if (done == piece->length) {
        free_first_piece(state);
    } else {
        piece->buffer += done;
        piece->length -= done;
        piece->offset += done;
    }
    return 0;
}

// Bytes that were delivered while the echo was off are passed over.
std::int32_t echo_consumed(channelEchoState *state, std::int32_t count)
{
    std::uint32_t position = state->consumedOffset;
    while (state->pending && count > 0) {
        auto unnoted = static_cast<std::int32_t>(state->pending->offset - position);
        std::int32_t passed;
        if (unnoted > 0)
            passed = unnoted < count ? unnoted : count;
        else if (echo_first_piece(state, position, count, &passed) != 0)
            return -1;
        position += passed;
        count -= passed;
    }
    return 0;
}

void channelEchoStateInvariant(const channelEchoState *state)
{
    DBGassert(state);
    DBGassert(state->echoing == 0 || state->echoing == 1);
    DBGassert(state->destinationOpen == 0 || state->destinationOpen == 1);
}

}  // namespace

channelEchoState *channelEchoCreate()
{
    channelEchoState *state = bitfieldNew<channelEchoState>();
    if (state)
        state->handle = -1;
    return state;
}

void channelEchoDestroy(channelEchoState *state)
{
    channelEchoStateInvariant(state);
    if (state->echoing)
        channelEchoOff(state, 1);
    drop_pieces(state);
    if (state->destinationOpen)
        channelEchoDestionationOff(state);
    bitfieldFree(state);
}

void channelEchoOn(channelEchoState *state, const char *pathName, std::int32_t buffering)
{
    channelEchoStateInvariant(state);
    DBGassert(!state->echoing);
    DBGassert(pathName[0] != '\0');
    if (buffering)
        DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: ON, file: %s, buffering: %d\n", pathName, buffering);
    else
        DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: ON, file: %s, not buffering\n", pathName);
    std::snprintf(state->next.pathName, path_size, "%s", pathName);
    state->next.buffering = buffering;
    state->echoing = 1;
}

std::int32_t channelEchoOff(channelEchoState *state, std::int32_t discard)
{
    channelEchoStateInvariant(state);
    DBGassert(state->echoing);
    DBGassert(((discard) == (1) || (discard) == (0)));
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: OFF, Discarding: %s\n", discard ? "Yes" : "No");
    state->echoing = 0;
    std::int32_t result = 0;
    if (state->destinationOpen && (discard || !state->pending))
        result = channelEchoDestionationOff(state);
    if (discard)
        drop_pieces(state);
    return result;
}

std::int32_t channelEchoIsOn(const channelEchoState *state)
{
    channelEchoStateInvariant(state);
    return state->echoing;
}

std::int32_t channelEchoInput(channelEchoState *state, const std::uint8_t *buffer,
                              std::int32_t count)
{
    channelEchoStateInvariant(state);
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Input: %u\n", static_cast<unsigned>(count));
    std::uint32_t offset = state->inputOffset;
    state->inputOffset += count;
    if (!state->echoing)
        return 0;
    echo_piece *piece = bitfieldNew<echo_piece>();
    if (!piece)
        return -1;
    *piece = {nullptr, buffer, count, offset, state->next};
    listAppend(state->pending, piece);
    return 0;
}

std::int32_t channelEchoConsume(channelEchoState *state, std::int32_t count)
{
    channelEchoStateInvariant(state);
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Consuming: %u\n", static_cast<unsigned>(count));
    bool had_pieces = state->pending != nullptr;
    std::int32_t error = echo_consumed(state, count);
    if (had_pieces && !state->pending && !state->echoing && state->destinationOpen) {
        std::int32_t status = channelEchoDestionationOff(state);
        if (status != 0) {
            DBGprint(DBGIO, IO_TRACE_ECHO, "channelEchoDestionationOff returned status %d\n",
                     status);
            error = status;
        }
    }
    state->consumedOffset += count;
    if (error && DBGenabled(DBGIO))
        BIOSprintf("channelEchoConsume() FORCING SUCCESS STATUS\n");
    return 0;
}

void channelEchoConsumeReset(channelEchoState *state)
{
    channelEchoStateInvariant(state);
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Consume Reset\n");
    drop_pieces(state);
    state->inputOffset = state->consumedOffset;
}

std::int32_t channelEchoWriteDirect(channelEchoState *state, const std::uint8_t *pBuffer,
                                    std::int32_t nBytes)
{
    channelEchoStateInvariant(state);
    DBGassert(state->echoing);
    DBGassert(pBuffer == NULL || nBytes > 0);
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Writing directly to file, %u bytes\n",
             static_cast<unsigned>(nBytes));
    if (!pBuffer)
        return 0;
    if (switch_destination(state, state->next) != 0)
        return -1;
    return channelEchoWriteEchoable(state, pBuffer, nBytes);
}

std::int32_t channelEchoResetFile(channelEchoState *state)
{
    channelEchoStateInvariant(state);
    DBGassert(state->echoing);
    DBGprint(DBGIO, IO_TRACE_ECHO, "Echo: Resetting file\n");
    if (state->destinationOpen)
        channelEchoDestionationOff(state);
    FSIdelete(state->next.pathName, delete_argument);
    return open_destination(state, state->next);
}
