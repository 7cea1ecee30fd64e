#include "common/scan/support/pager.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"

namespace {

constexpr int num_descriptors = 100;

void hand_on(const pager &pager, scan_rows rows)
{
    if (pager.hooks.plane_data)
        pager.hooks.plane_data(rows);
    else
        scanmem_free(rows.data);
}

bool equalises(const pager &pager)
{
    return std::ranges::any_of(pager.options, [](const pager::option &option) {
        return option.key == PAGER_EQUALISE && option.value != 0;
    });
}

bool turns(const pager &pager)
{
    return pager.is_open && pager.page_count % 2 == 1;
}

// --- turning

template <unsigned bytes>
void swap_pixels(std::uint8_t *upper, std::uint8_t *lower, std::uint32_t count,
                 std::uint32_t pixels)
{
    for (std::uint32_t k = 0; k < count; ++k)
        std::swap_ranges(upper + k * bytes, upper + (k + 1) * bytes,
                         lower + (pixels - 1 - k) * bytes);
}

template <unsigned bytes>
void rotate(std::uint8_t *data, std::uint32_t rows, const scan_page_size &size)
{
    std::uint32_t pitch = size.bytes_per_row();
    for (std::uint32_t i = 0; i < rows / 2; ++i)
        swap_pixels<bytes>(data + i * pitch, data + (rows - 1 - i) * pitch, size.pixels,
                           size.pixels);
    if (rows % 2 == 1) {
        std::uint8_t *middle = data + rows / 2 * pitch;
        swap_pixels<bytes>(middle, middle, size.pixels / 2, size.pixels);
    }
}

void rotate(std::uint8_t *data, std::uint32_t rows, const scan_page_size &size)
{
    static constexpr void (*rotators[])(std::uint8_t *, std::uint32_t, const scan_page_size &) = {
        rotate<1>, rotate<2>, rotate<3>, rotate<4>};
    rotators[size.bits_per_pixel / 8 - 1](data, rows, size);
}

// --- greys

template <typename Function>
void for_each_pixel(const pager &pager, icebuf &buffer, Function function)
{
    for (std::uint32_t row = 0; row < buffer.num_rows; ++row) {
        std::uint8_t *first = buffer.data + row * buffer.bytes_per_row;
        std::for_each(first, first + pager.size.pixels, function);
    }
}

// What each grey becomes, so that all greys of the page are about as frequent.
std::array<std::uint8_t, 256> histogram_calculate_cdf(const pager &pager)
{
    std::array<std::uint32_t, 256> cumulative;
    std::partial_sum(pager.histogram.begin(), pager.histogram.end(), cumulative.begin());
    std::uint32_t max = cumulative[255];
    std::uint32_t min = *std::ranges::find_if(cumulative, [](std::uint32_t n) { return n != 0; });
    scanlog_print2("%s min=%d max=%d\n", __func__, min, max);
    std::array<std::uint8_t, 256> greys;
    for (unsigned v = 0; v < greys.size(); ++v) {
        if (max == min || cumulative[v] < min)
            greys[v] = static_cast<std::uint8_t>(v);
        else
            greys[v] = static_cast<std::uint8_t>(255.0 * (cumulative[v] - min) / (max - min));
    }
    return greys;
}

// --- held rows

icebuf *take_descriptor(pager &pager)
{
    icebuf *buffer = icebuf_pop(pager.empties);
    if (!buffer)
        return icebuf_new(ICEBUF_PAGER);
    --pager.num_empties;
    return buffer;
}

void put_empty(pager &pager, icebuf *buffer)
{
    buffer->data = nullptr;
    buffer->datalen = buffer->num_rows = buffer->max_rows = 0;
    icebuf_append(pager.empties, buffer);
    ++pager.num_empties;
}

void hold(pager &pager, scan_rows rows)
{
    icebuf *buffer = take_descriptor(pager);
    if (!buffer) {
        scanlog_print1("pager_add_data %s out of memory so dropping data\n", pager.name);
        scanmem_free(rows.data);
        return;
    }
    buffer->data = rows.data;
    buffer->num_rows = buffer->max_rows = rows.rows;
    buffer->bytes_per_row = pager.size.bytes_per_row();
    buffer->datalen = rows.rows * buffer->bytes_per_row;
    buffer->dtype = rows.type;
    if (rows.type == SCAN_DATA_TYPE_MONO)
        for_each_pixel(pager, *buffer, [&](std::uint8_t grey) { ++pager.histogram[grey]; });
    rotate(buffer->data, rows.rows, pager.size);
    cpu_dcache_clean_range(buffer->data, buffer->datalen);
    ATInsertHeadList(&pager.running, &buffer->listnode);
    ++pager.num_running;
}

void flush(pager &pager)
{
    // Colours have no histogram.
    bool equalise = equalises(pager) &&
                    std::ranges::any_of(pager.histogram, [](std::uint32_t n) { return n != 0; });
    std::array<std::uint8_t, 256> greys{};
    if (equalise)
        greys = histogram_calculate_cdf(pager);
    while (icebuf *buffer = icebuf_pop(pager.running)) {
        --pager.num_running;
        if (equalise && buffer->dtype == SCAN_DATA_TYPE_MONO)
            for_each_pixel(pager, *buffer, [&](std::uint8_t &grey) { grey = greys[grey]; });
        hand_on(pager, {.data = buffer->data,
                        .rows = buffer->num_rows,
                        .max_rows = buffer->max_rows,
                        .type = buffer->dtype,
                        .last = pager.num_running == 0});
        put_empty(pager, buffer);
    }
}

}  // namespace

void pager_init(pager &pager, const char *name, const pager_hooks &hooks)
{
    pager = {.hooks = hooks};
    str_copy(pager.name, sizeof pager.name, name);
    ATInitList(&pager.empties);
    ATInitList(&pager.running);
}

SCANERR pager_open(pager &pager)
{
    DBG_ASSERT_TEXT("!pager->is_open", !pager.is_open && pager.num_empties == 0);
    while (pager.num_empties < num_descriptors) {
        icebuf *buffer = icebuf_new(ICEBUF_PAGER);
        if (!buffer) {
            scanlog_print1("%s %s out of memory for blank icebufs\n", __func__, pager.name);
            icebuf_free_list(pager.empties, std::exchange(pager.num_empties, 0));
            return SCANERR_OUT_OF_MEMORY;
        }
        put_empty(pager, buffer);
    }
    pager.page_count = 0;
    pager.histogram = {};
    pager.is_open = true;
    return SCANERR_NONE;
}

void pager_close(pager &pager)
{
    if (!pager.is_open)
        return;
    DBG_ASSERT_TEXT_VALUE("pager->num_running==num_running", pager.num_running == 0,
                          pager.num_running);
    icebuf_free_list(pager.empties, std::exchange(pager.num_empties, 0));
    pager.is_open = false;
}

int pager_set_option(pager &pager, std::uint8_t key, std::uint8_t value)
{
    DBG_ASSERT_TEXT("pager->is_open", pager.is_open);
    for (pager::option &option : pager.options) {
        if (option.key == key || option.key == 0) {
            option = {key, value};
            return 0;
        }
    }
    return -1;
}

void pager_scan_size(pager &pager, const scan_page_size &size)
{
    if (pager.is_open) {
        DBG_ASSERT_TEXT_VALUE("bits_per_pixel",
                              size.bits_per_pixel % 8 == 0 && size.bits_per_pixel >= 8 &&
                                  size.bits_per_pixel <= 32,
                              size.bits_per_pixel);
        DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED( pager->bytes_per_row_padded )",
                        ICE_DMA_IS_ALIGNED(size.bytes_per_row()));
        pager.size = size;
    }
    if (pager.hooks.scan_size)
        pager.hooks.scan_size(size);
}

void pager_page_start(pager &pager)
{
    pager.histogram = {};
    if (pager.hooks.page_start)
        pager.hooks.page_start();
}

void pager_plane_data(pager &pager, const scan_rows &rows)
{
    if (turns(pager))
        hold(pager, rows);
    else
        hand_on(pager, rows);
}

void pager_page_end(pager &pager)
{
    if (pager.is_open) {
        flush(pager);
        ++pager.page_count;
    }
    if (pager.hooks.page_end)
        pager.hooks.page_end();
}
