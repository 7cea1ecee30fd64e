#include "interpreter/output/compression/plane_memory.h"

#include <algorithm>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"

void plane_output::put(const void *bytes, std::size_t count, std::size_t consumed)
{
    produced += count;
    if (measured == 0) {
        lead = std::max(lead, produced - std::min(produced, consumed));
        if (produced <= stage.size())
            std::memcpy(stage.data() + produced - count, bytes, count);
        return;
    }
    if (staged + count > stage.size()) {
        // In place, only what the encoder has done with may be overwritten.
        std::size_t written = produced - count - staged;
        flush(in_place ? std::min(staged, consumed - written) : staged);
    }
    std::memcpy(stage.data() + staged, bytes, count);
    staged += count;
}

bool plane_output::find_place(DLallocator *const *allocatorList, bool replace)
{
    if (produced == 0 || produced >= static_cast<std::size_t>(plane.currentSize))
        return false;
    measured = produced;
    mayReplace = replace;
    // Half of the stage bridges the distance, so that each flush empties the other half.
    in_place = mayReplace && (measured <= stage.size() || lead <= stage.size() / 2);
    if (in_place) {
        allocator = plane.allocator;
        memory = plane.data;
    }
    for (; !memory && *allocatorList; ++allocatorList) {
        allocator = *allocatorList;
        if (allocator->alloc)
            memory = allocator->alloc(allocator, measured, __FILE__, __LINE__);
    }
    if (!memory)
        return false;
    pieces = {allocator, memory, measured};
    if (measured <= stage.size())
        staged = measured;  // install() copies it
    else
        produced = 0;
    return true;
}

void plane_output::flush(std::size_t count)
{
    for (std::size_t done = 0; done < count;) {
        if (piece.empty())
            piece = pieces.next();
        std::size_t part = std::min(piece.size(), count - done);
        DBGassert(part > 0);
        std::memcpy(piece.data(), stage.data() + done, part);
        piece = piece.subspan(part);
        done += part;
    }
    staged -= count;
    std::memmove(stage.data(), stage.data() + count, staged);
}

std::int32_t plane_output::install(CMPRCompressor *compressor)
{
    flush(staged);
    DBGassert(produced == measured);
    if (in_place && allocator && allocator->realloc) {
        memory = allocator->realloc(allocator, memory, measured, __FILE__, __LINE__);
        DBGassert(memory != nullptr);
    }
    if (!in_place && mayReplace && plane.allocator)
        plane.allocator->free(plane.allocator, plane.data, __FILE__, __LINE__);
    plane.data = memory;
    plane.allocator = allocator;
    plane.currentSize = static_cast<std::int32_t>(measured);
    plane.compressor = compressor;
    return plane.currentSize;
}

std::size_t equal_bytes(const std::uint8_t *a, const std::uint8_t *b, std::size_t size)
{
    std::size_t at = 0;
    for (std::uint64_t x, y; at + sizeof x <= size; at += sizeof x) {
        std::memcpy(&x, a + at, sizeof x);
        std::memcpy(&y, b + at, sizeof y);
        if (x != y)
            break;
    }
    while (at < size && a[at] == b[at])
        ++at;
    return at;
}
