// buffers.h: the generators' memory. All of it comes from the "print" limiter, which must be
// started.
//
// Buffers are whole cache lines, invalidated so that a DMA engine may write there. Making one may
// have to wait until earlier pages are printed. Null means that memory is short, and no page will
// give any back.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/pages/job/print_records.h"

using buffer_maker = buffer_owner (*)(std::uint32_t size);
// For rows that are used up on their way to the engine.
buffer_owner make_dma_buffer(std::uint32_t size);  // in bytes
// For what waits with its page for the engine.
buffer_owner make_page_buffer(std::uint32_t size);

// Rows in somebody else's memory.
struct strip {
    std::byte *data = nullptr;
    std::uint32_t row_bytes = 0;
    std::uint32_t rows = 0;
    bool is_last = false;  // of its plane

    std::uint32_t size() const { return row_bytes * rows; }
};
// The rows of an uncompressed band.
strip strip_of(const PLANED &plane);

// A band of uncompressed dots that takes over the buffer in which `rows` lie. Null when memory is
// short.
band_owner make_band(buffer_owner buffer, strip rows, std::uint32_t bits_per_row,
                     std::uint32_t bits_per_pixel, plane_color_t color);

// The colour of halftoned dots: PLANAR_C to PLANAR_K.
plane_color_t color_of(PLANE_TYPE type);

// Collects rows of one length. Functions that allocate return false when memory is short.
class row_store {
public:
    explicit row_store(buffer_maker make_buffer = make_dma_buffer) : make_buffer_{make_buffer} {}

    // Makes room for so many more bytes.
    bool reserve(std::uint32_t bytes);
    // Whether so many more bytes fit into the present buffer.
    bool has_room(std::uint32_t bytes) const;
    // Adds each row so many times.
    bool append(strip rows, std::uint32_t copies = 1);
    // Adds `count` rows whose bytes all have this value.
    bool append_filled(std::uint32_t row_bytes, std::uint32_t count, std::byte value);

    // What was collected, until more is added. It is in memory, not only in the cache. `is_last` is
    // never set.
    strip rows() const { return rows_; }
    bool is_empty() const { return rows_.rows == 0; }
    // Gives the buffer with the rows away, and leaves the store empty.
    buffer_owner take();

private:
    std::byte *extend(std::uint32_t row_bytes, std::uint32_t count);

    buffer_maker make_buffer_;
    buffer_owner buffer_;
    strip rows_;
};
