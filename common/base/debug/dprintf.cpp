// dprintf.cpp: formatted text into buffers.
#include "common/base/debug/dbg.h"

#include <algorithm>
#include <limits>

#include "common/base/debug/assert.h"
#include "common/base/format/format.h"

namespace {

// Lengths are returned as int, so the largest 32-bit int serves as a size that ordinary text
// doesn't reach.
constexpr std::size_t no_limit = std::numeric_limits<std::int32_t>::max();

// Where the next piece goes. `room` must start at 1 or more and stays so, because store_piece()
// leaves the last byte alone.
struct dbg_format_state_t {
    char *next;
    std::size_t room;  // the final NUL included
};

void store_piece(std::string_view piece, void *user)
{
    auto &state = *static_cast<dbg_format_state_t *>(user);
    // With room 4, "abcde" gives min(5, 3) = 3 characters and leaves room 1. Later pieces then
    // copy nothing, but the format engine still counts them.
    std::size_t length = std::min(piece.size(), state.room - 1);
    state.next = std::copy_n(piece.data(), length, state.next);
    state.room -= length;
}

// Returns the length of the whole text, or -1. What doesn't fit is cut off.
int format_within(char *buffer, std::size_t room, const char *format, std::va_list arguments)
{
    // Without room even the NUL doesn't fit, and room - 1 would wrap around. The text is only
    // counted and the buffer stays untouched.
    if (room == 0)
        return cmd_vformat(nullptr, nullptr, format, arguments);
    dbg_format_state_t state{buffer, room};
    int length = cmd_vformat_pieces(store_piece, &state, format, arguments);
    *state.next = '\0';
    return length;
}

}  // namespace

int dbg_format_to(char *buffer, std::size_t size, int *length, const char *format,
                  std::va_list arguments)
{
    if (size == 0)
        size = no_limit;
    int made =
        buffer ? format_within(buffer, size, format, arguments) : dbg_vprintf(format, arguments);
    if (made < 0)
        return -1;
    if (length)
        *length = made;
    // The NUL needs a byte too, so a length equal to the size counts as cut: with size 4, length 3
    // gives 0 and length 4 gives DBG_TEXT_CUT.
    return static_cast<std::size_t>(made) < size ? 0 : DBG_TEXT_CUT;
}

int dbg_vsprintf(char *buffer, const char *format, std::va_list arguments)
{
    // Stays 0 for a wrong format, since dbg_format_to() then leaves it alone.
    int length = 0;
    dbg_format_to(buffer, 0, &length, format, arguments);
    return length;
}

int dbg_sprintf(char *buffer, const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    int length = dbg_vsprintf(buffer, format, arguments);
    va_end(arguments);
    return length;
}

int dbg_vsnprintf(char *buffer, std::size_t size, const char *format, std::va_list arguments)
{
    // Goes round dbg_format_to(), which would take a size of 0 as no limit. Here 0 must write
    // nothing.
    return std::max(0, format_within(buffer, size, format, arguments));
}

int dbg_snprintf(char *buffer, std::size_t size, const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    int length = dbg_vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int dbg_snprintf_len(char *buf, std::size_t size, int *stringlen, const char *format, ...)
{
    DBG_ASSERT_TEXT("NULL != stringlen", stringlen);
    // dbg_format_to() would send a null buffer's text to the console and take size 0 as unlimited,
    // so both are refused here.
    DBG_ASSERT_TEXT("NULL != buf", buf);
    DBG_ASSERT(0 != size);
    std::va_list arguments;
    va_start(arguments, format);
    int status = dbg_format_to(buf, size, stringlen, format, arguments);
    va_end(arguments);
    return status;
}
