// memory_dump.cpp: the table of all blocks, for the memory log.
#include <cstring>

#include "common/base/debug/memlog.h"
#include "common/base/memory/log_ids.h"
#include "common/base/memory/memory.h"
#include "common/base/memory/origin.h"
#include "kits/board/bus.h"

namespace {

template <typename... Values>
void dump_line(const char *format, Values... values)
{
    // The print call below gets neither log id nor level, so the level is checked here.
    if (logger_enabled(mem_log_id, LOG_ERR))
        logger_memlog_printf(format, values...);
}

// A block that didn't come from the memory manager has user data in place of the file name.
bool is_file_name(const char *text)
{
    constexpr std::size_t longest = 142;  // with the final NUL
    // The order matters: the address must fit 32 bits and the whole 142 bytes must lie in board
    // memory before the text is read. An empty text fails on its first character, and 141
    // characters are the longest name that passes.
    return reinterpret_cast<std::uintptr_t>(text) <= UINT32_MAX &&
           board_is_memory(as_number(text), longest) && text[0] >= ' ' && text[0] <= '~' &&
           std::memchr(text, 0, longest);
}

void dump_used(heap_chunk &chunk)
{
    const mem_block_trailer_t &origin = mem_trailer(chunk);
    auto size = static_cast<std::uint32_t>(chunk.size());
    if (!is_file_name(origin.file)) {
        // Prints the stored value as a number; following it as a text could read anywhere.
        dump_line("+++ %08x (unknown %08x) %5d %5d %8d\n", as_number(&chunk),
                  as_number(origin.file), origin.line, origin.time, size);
        return;
    }
    const char *slash = std::strrchr(origin.file, '/');
    dump_line("+++ %08x %20s %5d %5d %8d\n", as_number(&chunk), slash ? slash + 1 : origin.file,
              origin.line, origin.time, size);
}

}  // namespace

void mem_dump(mlimiter_t *limiter)
{
    mlimiter_t *system = mlimiter_by_name("syslimiter");
    // Null stands for the system limiter, which also switches off the filter by owner below.
    if (!limiter)
        limiter = system;
    LOG_LINE(mem_log_id, LOG_ERR,
             "memory dump -> \"slog dump\" to view, \"slogmem\" to filter view \n");
    dump_line("    Address      File Name         Line  Time    Size\n");
    dump_line("    -------      ---------         ----  ----    ----\n");
    heap_t &heap = heap_of(limiter);
    // Held to the end of the function, so the check, the walk and the total see one state of the
    // heap.
    heap_guard guard{heap};
    heap_check(heap);
    std::uint32_t total = 0;
    heap_for_each_chunk(heap, [&](heap_chunk &chunk) {
        auto size = static_cast<std::uint32_t>(chunk.size());
        if (!chunk.in_use()) {
            dump_line("--- %08x %08x %08x %d\n", as_number(&chunk), as_number(chunk.next_free),
                      as_number(chunk.previous_free), size);
            return;
        }
        // Counted before the filter: for a limiter that shares the system heap, the total covers
        // the other limiters' blocks as well.
        total += size;
        if (limiter == system || chunk.owner() == limiter)
            dump_used(chunk);
    });
    dump_line("\n\tAmount Allocated %d\n", total);
}

void mem_dump_with_verbosity(mlimiter_t *limiter, std::uint32_t)
{
    mem_dump(limiter);
}
