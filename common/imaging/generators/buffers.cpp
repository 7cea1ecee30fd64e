#include "common/imaging/generators/buffers.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/imaging/generators/generator.h"
#include "common/pages/job/print_job_api.h"
#include "kits/board/cpu.h"

namespace {

// By plane_color_t.
constexpr PLANE_TYPE planar_types[plane_colors] = {PLANAR_K, PLANAR_C, PLANAR_Y, PLANAR_M};

buffer_owner make_buffer(std::uint32_t size, BigBuffer *(*allocate)(std::uint32_t size))
{
    std::uint32_t line = cpu_get_dcache_line_size();
    // Whole cache lines; at least one, for an empty buffer too.
    std::uint32_t bytes = (size / line + 1) * line;
    if (!print_memory_wait_for(bytes))
        return nullptr;
    buffer_owner buffer{allocate(bytes)};
    if (buffer)
        cpu_dcache_invalidate_range(buffer->data, bytes);
    return buffer;
}

}  // namespace

buffer_owner make_dma_buffer(std::uint32_t size)
{
    return make_buffer(size, print_work_buffer);
}

buffer_owner make_page_buffer(std::uint32_t size)
{
    return make_buffer(size, print_page_buffer);
}

strip strip_of(const PLANED &plane)
{
    strip rows{.data =
                   plane.big_buffer ? static_cast<std::byte *>(plane.big_buffer->data) : nullptr,
               .row_bytes = plane.geometry.bytes_per_row(),
               .rows = plane.geometry.rows,
               .is_last = plane.LastData != 0};
    DBG_ASSERT(rows.row_bytes != 0 && rows.size() <= plane.DataLength);
    return rows;
}

band_owner make_band(buffer_owner buffer, strip rows, std::uint32_t bits_per_row,
                     std::uint32_t bits_per_pixel, plane_color_t color)
{
    band_owner band{plane_node_create(print_mlimiter())};
    if (!band)
        return nullptr;
    PLANED &plane = band->plane;
    plane.geometry = {bits_per_row, rows.rows, bits_per_pixel};
    plane.sysPlaneColor = color;
    plane.BlockDataType = planar_types[color];
    plane.DataLength = rows.size();
    plane.LastData = rows.is_last;
    plane.big_buffer = buffer.release();
    return band;
}

plane_color_t color_of(PLANE_TYPE type)
{
    auto found = std::ranges::find(planar_types, type);
    DBG_ASSERT_VALUE(found != std::end(planar_types), type);
    return static_cast<plane_color_t>(found - planar_types);
}

bool row_store::reserve(std::uint32_t bytes)
{
    if (has_room(bytes))
        return true;
    GEN_TRACE("%s allocate input buffer here size of %d\n", __func__, rows_.size() + bytes);
    buffer_owner larger = make_buffer_(rows_.size() + bytes);
    if (!larger)
        return false;
    auto *data = static_cast<std::byte *>(larger->data);
    std::copy_n(rows_.data, rows_.size(), data);
    cpu_dcache_clean_range(data, rows_.size());
    rows_.data = data;
    buffer_ = std::move(larger);
    return true;
}

bool row_store::has_room(std::uint32_t bytes) const
{
    return buffer_ && rows_.size() + bytes <= static_cast<std::uint32_t>(buffer_->datalen);
}

bool row_store::append(strip rows, std::uint32_t copies)
{
    std::byte *next = extend(rows.row_bytes, rows.rows * copies);
    if (!next)
        return false;
    for (std::uint32_t y = 0; y < rows.rows * copies; ++y) {
        std::copy_n(rows.data + y / copies * rows.row_bytes, rows.row_bytes,
                    next + y * rows.row_bytes);
        cpu_relax();
    }
    cpu_dcache_clean_range(next, rows.size() * copies);
    return true;
}

bool row_store::append_filled(std::uint32_t row_bytes, std::uint32_t count, std::byte value)
{
    std::byte *next = extend(row_bytes, count);
    if (!next)
        return false;
    std::fill_n(next, row_bytes * count, value);
    cpu_dcache_clean_range(next, row_bytes * count);
    return true;
}

buffer_owner row_store::take()
{
    rows_ = {};
    return std::move(buffer_);
}

// Returns where the new rows begin.
std::byte *row_store::extend(std::uint32_t row_bytes, std::uint32_t count)
{
    DBG_ASSERT(is_empty() || row_bytes == rows_.row_bytes);
    if (!reserve(row_bytes * count))
        return nullptr;
    std::byte *end = rows_.data + rows_.size();
    rows_.row_bytes = row_bytes;
    rows_.rows += count;
    return end;
}
