#include "common/scan/pipeline/ice_filter.h"

#include <utility>

#include "common/devices/cpu/cpu_support.h"
#include "common/scan/support/scanlog.h"

namespace {

struct {
    ATLISTENTRY held;
    int num_held;
    bool has_last;
    // The last two rows that came. The page's first row also stands for the one above it, and its
    // last for the one below.
    const std::uint8_t *top;
    std::uint8_t *middle;
} filter;

// The row above is smooth already, and so are the pixels to the left.
void smooth_row(const std::uint8_t *top, std::uint8_t *middle, const std::uint8_t *bottom,
                std::uint32_t bytes)
{
    for (std::uint32_t x = 1; x + 1 < bytes; ++x)
        middle[x] = static_cast<std::uint8_t>(
            (top[x - 1] + 2 * top[x] + top[x + 1] + 2 * middle[x - 1] + 4 * middle[x] +
             2 * middle[x + 1] + bottom[x - 1] + 2 * bottom[x] + bottom[x + 1] + 8) >>
            4);
}

void add_row(std::uint8_t *row, std::uint32_t bytes)
{
    if (filter.middle)
        smooth_row(filter.top, filter.middle, row, bytes);
    filter.top = filter.middle ? filter.middle : row;
    filter.middle = row;
}

}  // namespace

void ice_filter_open()
{
    filter = {};
    ATInitList(&filter.held);
}

void ice_filter_add(icebuf *&buffer, bool last)
{
    const std::uint32_t bytes = buffer->bytes_per_row;
    ice_dma_invalidate(buffer->data, buffer->num_rows * bytes);
    for (std::uint32_t i = 0; i < buffer->num_rows; ++i)
        add_row(buffer->data + i * bytes, bytes);
    if (last) {
        smooth_row(filter.top, filter.middle, filter.middle, bytes);
        scanlog_print2("filter last strip %p\n", buffer);
    }
    icebuf_append(filter.held, std::exchange(buffer, nullptr));
    ++filter.num_held;
    filter.has_last = last;
}

icebuf *ice_filter_take(bool &last)
{
    if (filter.num_held <= (filter.has_last ? 0 : ice_filter_held_buffers))
        return nullptr;
    icebuf *done = icebuf_pop(filter.held);
    --filter.num_held;
    last = filter.has_last && filter.num_held == 0;
    cpu_dcache_clean_range(done->data, done->num_rows * done->bytes_per_row);
    return done;
}

void ice_filter_close()
{
    icebuf_free_list(filter.held, std::exchange(filter.num_held, 0));
}
