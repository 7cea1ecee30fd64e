// dma_copy.h: copies bytes between a device model and the buffers of its DMA engine, a raster_dma
// or a udma. A copy may go over several buffers.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

namespace machine {

// These copy as far as the engine has buffers, and return the bytes moved.
template <typename Engine>
std::size_t put_into(Engine &engine, std::span<const std::byte> from)
{
    std::size_t moved = 0;
    while (moved < from.size() && engine.has_buffer()) {
        std::size_t count = std::min(engine.buffer().size(), from.size() - moved);
        std::copy_n(from.subspan(moved).begin(), count, engine.buffer().begin());
        moved += count;
        engine.advance(count);
    }
    return moved;
}

template <typename Engine>
std::size_t take_from(Engine &engine, std::span<std::byte> into)
{
    std::size_t moved = 0;
    while (moved < into.size() && engine.has_buffer()) {
        std::size_t count = std::min(engine.buffer().size(), into.size() - moved);
        std::copy_n(engine.buffer().begin(), count, into.subspan(moved).begin());
        moved += count;
        engine.advance(count);
    }
    return moved;
}

}  // namespace machine
