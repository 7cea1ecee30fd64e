/*
 * Makes a test page and sends it as a real scan would: size, page start, strips of rows, page end.
 * The geometry is worked out once from the current scan's settings and then handed down unchanged
 * to the code that draws and sends. Each strip gets its own DMA buffer, and the scan task's queue
 * is searched for a cancel before each one. No state is kept here between two pages.
 */
#include "common/scan/manager/fakescan.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/cpu.h"

namespace {

constexpr std::uint32_t most_rows = 3507;     // of an A4 page at 300 dpi
constexpr std::uint32_t longest_row = 65535;  // in bytes
constexpr std::uint32_t memory_retry_seconds = 5;

using rgb = std::array<std::uint8_t, 3>;
constexpr rgb strip_colours[] = {{255, 0, 0},   {0, 255, 0},   {0, 0, 255},
                                 {0, 255, 255}, {255, 0, 255}, {255, 255, 0}};

struct fake_page {
    std::uint32_t pixels_per_row;
    std::uint32_t rows;
    std::uint32_t bits_per_pixel;
    std::uint32_t bytes_per_row;
    scan_data_type type;
};

// From hundredths of an inch. No area is longer than 100 inch.
std::uint32_t to_pixels(std::int32_t length, std::uint32_t dpi)
{
    // Adding 50 rounds to the nearest pixel: 5 hundredths at 150 dpi are 7.5 pixels, and (750 +
    // 50) / 100 gives 8. The cap on the length also keeps the product within 32 bits.
    return (static_cast<std::uint32_t>(std::min(length, 10000)) * dpi + 50) / 100;
}

std::uint32_t scaled(std::uint32_t length, const fraction &scale)
{
    // Multiplies in 64 bits before it divides, so that nothing overflows and only the end result
    // is rounded down: 2551 at 1/2 gives 1275. The denominator must not be 0.
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(length) *
                                      static_cast<std::uint32_t>(scale.numer) /
                                      static_cast<std::uint32_t>(scale.denom));
}

// What is asked for, in pixels of the hardware's resolution.
fake_page get_page_area(const scanvar &sv)
{
    const scan_rectangle area = scanvar_get_area(sv);
    scanlog_print2("%s x=%ld y=%ld width=%ld height=%ld\n", __func__, area.x, area.y, area.width,
                   area.height);
    auto [horizontal, vertical] = scanvar_get_hw_dpi(sv);
    return {.pixels_per_row = to_pixels(area.width, horizontal),
            .rows = to_pixels(area.height, vertical)};
}

// Works in a fixed order: resolution, scale, limit of rows, padding. An area of 850 by 1100 at 300
// dpi, unscaled and with 24 bits a pixel, gives 2550 by 3300 pixels. Without use_hp the row is
// then padded to 2560 pixels, which are 7680 bytes.
fake_page fakescan_setup()
{
    const scanvar &sv = scanvar_current();
    fake_page page = get_page_area(sv);
    scanlog_print2("%s ppr=%d er=%d\n", __func__, page.pixels_per_row, page.rows);

    const scan_scale scale = scanvar_get_pie_scale(sv);
    scanlog_print2("rescale_page_size x=%d/%d y=%d/%d\n", scale.x.numer, scale.x.denom,
                   scale.y.numer, scale.y.denom);
    // A small area at a small scale can round down to 0. At least one pixel and one row are kept,
    // since drawing needs a row with bytes in it.
    page.pixels_per_row = std::max(scaled(page.pixels_per_row, scale.x), 1u);
    page.rows = std::max(scaled(page.rows, scale.y), 1u);
    // Cut after scaling, so that the limit holds for the rows that are sent and not for those
    // asked for.
    if (page.rows > most_rows) {
        scanlog_print2("%s truncated rows from %ld to %d\n", __func__, page.rows, most_rows);
        page.rows = most_rows;
    }

    page.bits_per_pixel = scanvar_get_bpp(sv);
    // Halftoned rows are whole units of 32 bytes, the others of 32 pixels.
    std::uint32_t unit = sv.use_hp ? 256 / page.bits_per_pixel : 32;
    // Rounds up to whole units: with one bit a pixel and use_hp the unit is 256, and 2550 pixels
    // become 2560, or 320 bytes.
    page.pixels_per_row = (page.pixels_per_row + unit - 1) / unit * unit;
    page.bytes_per_row = page.pixels_per_row * page.bits_per_pixel / 8;
    page.type = scanvar_get_data_type(sv);
    DBG_ASSERT_TEXT("dtype!=SCAN_DATA_NULL_TYPE", page.type != SCAN_DATA_NULL_TYPE);
    return page;
}

// Works in steps of whole bytes: three for a pixel of 24 bits, otherwise one. Where a byte holds
// several pixels, the black edge is therefore as wide as all of them. Without a colour the row
// stays white between its edges.
void draw_row(const fake_page &page, std::uint8_t *row, const rgb *colour)
{
    std::uint32_t pixel = page.bits_per_pixel == 24 ? 3 : 1;
    std::memset(row, 255, page.bytes_per_row);
    if (colour) {  // the pixel beside the right edge stays white
        // In a row of 96 bytes with 24 bits a pixel, the last colour goes to byte 87, which is
        // pixel 29. Pixel 30 stays white and pixel 31 becomes the edge.
        for (std::uint32_t i = pixel; i + 2 * pixel < page.bytes_per_row; i += pixel)
            std::ranges::copy(*colour, row + i);
    }
    std::memset(row, 0, pixel);
    std::memset(row + page.bytes_per_row - pixel, 0, pixel);
}

// Null when memory is short.
std::uint8_t *alloc_strip(const fake_page &page, unsigned strip, std::uint32_t num_rows, bool last)
{
    std::uint32_t datalen = page.bytes_per_row * num_rows;
    scanlog_print3("%s bpr=%d num_rows=%d datalen=%d last=%d\n", __func__, page.bytes_per_row,
                   num_rows, datalen, last);
    DBG_ASSERT_VALUE(num_rows <= PIE_WDMA_MAX_ROWS, num_rows);
    std::uint8_t *data = ice_dma_alloc(datalen);
    if (!data) {
        scanlog_print1("%s failed to get datalen=%d\n", __func__, datalen);
        return nullptr;
    }
    // Strips after the last colour, and pages with other than 24 bits a pixel, are drawn in white.
    bool is_coloured = page.bits_per_pixel == 24 && strip < std::size(strip_colours);
    for (std::uint32_t row = 0; row < num_rows; ++row)
        draw_row(page, data + row * page.bytes_per_row,
                 is_coloured ? &strip_colours[strip] : nullptr);
    // Goes over the finished first row, so this must come after the drawing. It makes the bounds
    // of each strip visible in the result.
    std::memset(data, 0, page.bytes_per_row);
    // Closes the frame at the foot of the page. When the last strip has a single row, this is the
    // same row as above.
    if (last)
        std::memset(data + datalen - page.bytes_per_row, 0, page.bytes_per_row);
    // The pixels may still be only in the data cache. They have to reach memory before hardware
    // that doesn't look into the cache reads them.
    cpu_dcache_clean_range(data, datalen);
    cpu_relax();
    return data;
}

// Empties the queue without waiting, up to the first cancel. Other messages found on the way are
// dropped, and those behind the cancel stay in the queue.
bool is_cancelled()
{
    scan_msg_t message;
    while (scos_mq_recv_timeout(scantask_get_msgq(), message, 0) == SCANERR_NONE) {
        if (message.msgType == SMSG_CANCEL) {
            scanlog_print1("fakescan_run cancelling\n");
            return true;
        }
    }
    return false;
}

SCANERR send_strips(const fake_page &page)
{
    unsigned strip = 0;
    // A page of 3300 rows goes out as 206 strips of 16 rows and a last one of 4. The count falls
    // only after a strip was sent.
    for (std::uint32_t pending_rows = page.rows; pending_rows > 0;) {
        if (is_cancelled())
            return SCANERR_CANCELLED;
        std::uint32_t num_rows = std::min<std::uint32_t>(PIE_WDMA_MAX_ROWS, pending_rows);
        bool last = num_rows == pending_rows;
        std::uint8_t *data = alloc_strip(page, strip, num_rows, last);
        if (!data) {
            scanlog_print1("fakescan_run sleep %d waiting for memory\n", memory_retry_seconds);
            // Neither the strip's number nor the pending rows have changed, so the same strip is
            // tried again after the sleep. There is no limit to the tries, but each begins with a
            // look for a cancel, which may thus wait for the whole sleep.
            scos_sleep(memory_retry_seconds);
            continue;
        }
        scan_rows rows{.data = data,
                       .rows = num_rows,
                       .max_rows = num_rows,
                       .type = page.type,
                       .page_side = 0,
                       .last = last};
        // From here on the buffer is the receiver's, and nothing here frees it.
        scanlib_msg_plane_data(rows);
        pending_rows -= num_rows;
        ++strip;
    }
    return SCANERR_NONE;
}

}  // namespace

SCANERR fakescan_run()
{
    scanlog_print2("%s start\n", __func__);
    fake_page page = fakescan_setup();
    scanlog_print2("%s ppr=%d er=%d bpr=%d bits_per_pixel=%d dtype=%d\n", __func__,
                   page.pixels_per_row, page.rows, page.bytes_per_row, page.bits_per_pixel,
                   page.type);
    // Tested before the first message, so that the client never hears of a page that can't come.
    // With 24 bits and padding to 32 pixels, 21824 pixels (65472 bytes) still pass, and 21856
    // (65568 bytes) don't.
    if (page.bytes_per_row > longest_row)
        return SCANERR_INVALID_PARAM;
    scanlib_msg_scan_size({.padded_pixels = page.pixels_per_row,
                           .pixels = page.pixels_per_row,
                           .rows = page.rows,
                           .bits_per_pixel = page.bits_per_pixel});
    scanlib_msg_page_start(0);
    SCANERR scerr = send_strips(page);
    // Sent after a cancel too, so that each page start has its end.
    scanlib_msg_page_end(0);
    return scerr;
}
