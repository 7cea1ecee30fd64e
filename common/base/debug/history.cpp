/*
 * Keeps heap copies of typed lines in a fixed table; a pointer from dbg_history_get() is good
 * until its line drops out.
 */
#include "common/base/debug/history.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/base/memory/memory.h"

namespace {

char *lines[dbg_history_size];

}  // namespace

void dbg_history_add(const char *line, std::size_t length)
{
    if (lines[0] && std::strcmp(lines[0], line) == 0)
        return;
    auto *copy = static_cast<char *>(mem_malloc(static_cast<std::uint32_t>(length + 1)));
    if (!copy)
        return;
    std::memcpy(copy, line, length);
    copy[length] = '\0';
    // The oldest line is freed only once the copy exists, so short memory loses nothing. The shift
    // then overwrites its place.
    mem_free(lines[dbg_history_size - 1]);
    std::copy_backward(std::begin(lines), std::end(lines) - 1, std::end(lines));
    lines[0] = copy;
}

const char *dbg_history_get(unsigned index)
{
    return index < dbg_history_size ? lines[index] : nullptr;
}
