// pictest_shading.cpp: the shading stage against a model of its arithmetic.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t rows_per_buffer = 3;
constexpr int buffers = 3;
// Gains and dark levels have 12 bits, so their largest value is 4095.
constexpr std::uint32_t table_value_mask = 0xFFF;
// The top bit of a coefficient is its sign, and the lower seven bits are its size.
constexpr std::uint8_t quad_sign = 0x80;
// The hardware may differ from the model by this much in either direction.
constexpr int tolerance = 5;
// Counted anew for each buffer: six wrong pixels are only logged, and the seventh halts.
constexpr int failures_to_halt = 7;

// One entry for each pixel and colour.
struct tables {
    std::uint16_t *prnu = nullptr;
    std::uint16_t *dsnu = nullptr;
    std::uint8_t *quad = nullptr;
    std::uint8_t *lut = nullptr;  // all of them, as the hardware reads them
    std::uint32_t entries;

    // Doesn't report a failed allocation. The caller has to ask are_there() before it uses the
    // arrays.
    explicit tables(std::uint32_t count) : entries{count}
    {
        prnu = new (mem_system) std::uint16_t[count]{};
        dsnu = new (mem_system) std::uint16_t[count]{};
        quad = new (mem_system) std::uint8_t[count]{};
        lut = ice_dma_alloc_system(lut_bytes());
        // The padding behind the last entry is cleared as well, because the whole length is
        // written out to memory later.
        if (lut)
            std::fill_n(lut, lut_bytes(), 0);
    }
    tables(const tables &) = delete;
    tables &operator=(const tables &) = delete;
    ~tables()
    {
        mem_free(prnu);
        mem_free(dsnu);
        mem_free(quad);
        mem_free(lut);
    }
    bool are_there() const { return prnu && dsnu && quad && lut; }
    // An entry takes 4 bytes: 5120 entries need 20480, before rounding up to what the DMA asks
    // for.
    std::uint32_t lut_bytes() const { return ice_dma_align_up(entries * 4); }
};

// Limits the product before adding the offset, and then the sum again, so that a large product
// can't wrap around in the addition. With the scan configuration a gain of 1024 becomes 1024 * 64
// >> 1 = 32768, and with the offset 65536.
std::uint32_t scale(std::uint32_t value, std::uint32_t mult, std::uint32_t shift,
                    std::uint32_t offset, std::uint32_t largest)
{
    return std::min(std::min(value * mult >> shift, largest) + offset, largest);
}

// x * (1 - a * (1 - x / 0x10000)), rounded as the hardware does. `a` follows `quad` in sign and
// size, and grows with x up to a limit.
std::uint32_t correct_quadratic(std::uint32_t x, std::uint8_t quad, const prnudsnu_config &config)
{
    // The limit of 256 stands for the full effect. With a quad_sf2 of 55 it is reached from x =
    // 9536 on, as 596 * 55 >> 7 is 256.
    std::uint32_t reach = std::min((x >> 4) * config.quad_sf2 >> 7, 256u);
    // With quad_sf1 = 111, a size of 51 and full reach this gives 5661. If the sign bit is set,
    // `a` is negative and the pixel gets brighter.
    auto size = static_cast<std::int32_t>(config.quad_sf1 * (quad & 0x7F) * reach >> 8);
    std::int32_t a = quad & quad_sign ? -size : size;  // times 0x10000
    // The factor of x, times 0x4000.
    std::int64_t factor = (0x10000 - a) / 4 + std::int64_t{a} * x / 0x40000;
    // A negative factor would turn into a huge number in the unsigned product below.
    DBG_ASSERT_TEXT("!quad2_neg", factor >= 0);
    // Shifts by one bit less than the factor's scale of 0x4000 asks for, so that the next line can
    // round on the bit that remains. In the example, 68368 becomes 34184.
    std::uint64_t doubled = x * static_cast<std::uint64_t>(factor) >> 13;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>((doubled + 1) >> 1, 0xFFFF));
}

void print_config(const prnudsnu_config &config)
{
    const auto &extra = config.extra_prnu_bits;
    const auto &prnu = config.scale_prnu_color;
    const auto &dsnu = config.scale_dsnu_color;
    scanlog_print1("total_bits=%d extra_prnu_bits=%d,%d,%d scale_prnu_color=%d,%d,%d "
                   "scale_dsnu_color=%d,%d,%d\n",
                   config.total_bits, extra[0], extra[1], extra[2], prnu[0], prnu[1], prnu[2],
                   dsnu[0], dsnu[1], dsnu[2]);
}

void setup_shading(const prnudsnu_config &config)
{
    pic_prnudsnu_set_config(config);
    pic_prnudsnu_set_bypass_all(false);
    pic_prnudsnu_set_bypass_prnu(false);
    pic_prnudsnu_set_bypass_dsnu(false);
    pic_prnudsnu_set_bypass_bpr(true);
    pic_prnudsnu_set_pdcr2_bit3(true);
    // The model leaves out its quadratic step under the same condition, so the two have to change
    // together.
    pic_prnudsnu_set_bypass_quad(config.quad_sf1 == 0);
    if (config.quad_sf1 != 0)
        pic_prnudsnu_set_quad(config.quad_sf1, config.quad_sf2, config.quad_extra);
    pic_prnudsnu_dump();
}

// Writes the table out to memory, where the read DMA fetches it, and starts that DMA once address
// and length are set. The table has to stay in place as long as PIC may read it.
void load_table(const tables &table)
{
    cpu_dcache_clean_range(table.lut, table.lut_bytes());
    pic_prnudsnu_dma_reset();
    pic_prnudsnu_dma_set_lut(table.lut);
    pic_prnudsnu_dma_set_length(table.entries * 4);
    pic_prnudsnu_dma_enable(true);
    scanlog_print2("push ptr=%p len=%d into PRNU/DSNU read DMA\n", table.lut, table.entries * 4);
    pic_prnudsnu_dma_start();
}

// Every pixel is larger by one than the last.
void pictest_prnudsnu_feeder(const pictest_run &run, std::uint32_t pixel)
{
    scanlog_print2("sending rows=%d by pixels_per_row=%d giving words=%d\n", run.total_rows,
                   run.pixels_per_row,
                   run.total_rows * run.pixels_per_row * static_cast<int>(run.channels.size()));
    for (std::uint32_t row = 0; row < run.total_rows; ++row) {
        for (std::uint8_t channel : run.channels) {
            for (std::uint32_t i = 0; i < run.pixels_per_row; ++i, ++pixel)
                pictest_send_pixel(run, channel, i, pixel & 0xFFFF);
        }
    }
}

void pic_prnudsnu_validate(const pictest_run &run, const icebuf &buffer, std::uint32_t first_pixel,
                           const tables &table, const prnudsnu_config &config)
{
    int failures = 0;
    auto planes = static_cast<std::uint32_t>(run.channels.size());
    // Rows follow each other without a gap, since bytes_per_row is exactly two bytes for each
    // pixel.
    const auto *samples = reinterpret_cast<const std::uint16_t *>(buffer.data);
    for (std::uint32_t row = 0; row < buffer.num_rows; ++row) {
        // In colour, two lines of the other channels lie between two rows of this one.
        std::uint32_t pixel_in = first_pixel + row * planes * run.pixels_per_row;
        for (std::uint32_t i = 0; i < run.pixels_per_row; ++i, ++pixel_in) {
            // The table holds all entries of channel 0 first, then those of channel 1 and channel
            // 2.
            std::uint32_t entry = buffer.channel * run.pixels_per_row + i;
            std::uint32_t expect = pic_prnudsnu_model(pixel_in & 0xFFFF, table.prnu[entry],
                                                      table.dsnu[entry], table.quad[entry], config);
            std::uint32_t actual = *samples++;
            if (std::abs(static_cast<int>(expect) - static_cast<int>(actual)) <= tolerance)
                continue;
            scanlog_print1("%s FAILURE! in=%d prnu=%ld dsnu=%ld expect=%d actual=%d\n", __func__,
                           pixel_in, table.prnu[entry], table.dsnu[entry], expect, actual);
            print_config(config);
            pic_prnudsnu_dump();
            ++failures;
            DBG_ASSERT_VALUE(failures < failures_to_halt, failures);
        }
    }
}

// The buffers come in any order of channels.
void collect(const pictest_run &run, std::uint32_t pixel_start, const tables &table,
             const prnudsnu_config &config)
{
    std::uint32_t rows_done[PIC_WDMA_NUM_CHANNELS] = {};
    for (std::size_t left = run.channels.size() * buffers; left > 0; --left) {
        scan_msg_t message;
        SCANERR scerr = scos_mq_recv_timeout(scantask_get_msgq(), message, scantest_wait_usec);
        // A buffer that doesn't arrive in time halts the test here, as does any other message.
        DBG_ASSERT_VALUE(scerr == SCANERR_NONE && message.msgType == PIC_WDMA_MSG_DATA, scerr);
        auto *buffer = static_cast<icebuf *>(message.param3);
        ice_dma_invalidate(buffer->data, buffer->datalen);
        // Lines that were sent before this buffer's first one. The second buffer of channel 1 in
        // colour has 3 * 3 + 1 = 10 before it, so its pixels start 51200 after the first.
        std::uint32_t lines =
            rows_done[buffer->channel] * static_cast<std::uint32_t>(run.channels.size()) +
            buffer->channel;
        rows_done[buffer->channel] += buffer->num_rows;
        pic_prnudsnu_validate(run, *buffer, pixel_start + lines * run.pixels_per_row, table,
                              config);
        pic_interrupt_guard guard;
        // From here on the buffer belongs to its channel again and must not be read.
        pic_wdma_add_icebuf(buffer->channel, buffer);
    }
    scanlog_print1("pic_prnudsnu_validate end pixels=%ld ok\n", table.entries * run.total_rows);
}

}  // namespace

// Subtracts the dark level, multiplies by the gain, and then applies the quadratic term if there
// is one. The gain counts in steps of 1 / 32768. With the scan configuration, a pixel of 20000
// with a dark level of 100 and a gain of 0 gives 20000 - 1600 = 18400, and a gain of 1024 doubles
// that to 36800.
std::uint16_t pic_prnudsnu_model(std::uint32_t pixel_in, std::uint32_t prnu, std::uint32_t dsnu,
                                 std::uint8_t quad, const prnudsnu_config &config)
{
    DBG_ASSERT_TEXT("(prnu & ~prnu_mask) == 0", (prnu & ~table_value_mask) == 0);
    DBG_ASSERT_TEXT("(dsnu & ~dsnu_mask) == 0", (dsnu & ~table_value_mask) == 0);
    std::uint32_t dark =
        scale(dsnu, config.dsnu_mult, config.dsnu_shift, config.dsnu_offset, 0x7FFF);
    std::uint32_t gain =
        scale(prnu, config.prnu_mult, config.prnu_shift, config.prnu_offset, 0x7FFFF);
    // A gain above 2 needs more than 32 bits.
    std::uint64_t corrected = pixel_in < dark ? 0 : std::uint64_t{gain} * (pixel_in - dark) >> 15;
    auto x = static_cast<std::uint32_t>(std::min<std::uint64_t>(corrected, 0xFFFF));
    return static_cast<std::uint16_t>(config.quad_sf1 == 0 ? x
                                                           : correct_quadratic(x, quad, config));
}

prnudsnu_config pic_prnudsnu_config_init()
{
    // The offset 0x8000 is a gain of exactly 1, because the model shifts the product right by 15.
    return {.total_bits = 32, .prnu_offset = 0x8000};
}

prnudsnu_config pictest_scan_config()
{
    prnudsnu_config config = pic_prnudsnu_config_init();
    config.prnu_mult = 64;
    config.prnu_shift = 1;
    // A step is worth 32 >> 1 = 16, so dark levels from 2048 on all end at the model's limit of
    // 0x7FFF.
    config.dsnu_mult = 32;
    config.dsnu_shift = 1;
    return config;
}

// Resets PIC, starts the write DMA, loads the shading table, and only then sends pixels, because
// the first pixel already needs its table entry and a buffer to land in. Everything it needs must
// succeed: unlike the other tests, it halts when memory is short.
void run_prnudsnu_test(scan_cmode cmode, std::uint32_t pixels_per_row,
                       const pictest_shading_start &start, const prnudsnu_config &config)
{
    pic_interrupt_disable();
    scanlog_print2("%s start ppr=%d prnu=%ld dsnu=%ld pixel_in=%d\n", __func__, pixels_per_row,
                   start.prnu, start.dsnu, start.pixel);
    print_config(config);
    pictest_pic_test_input();
    pic_marg_set_left(0);
    pic_marg_set_right(pixels_per_row - 1);
    pic_marg_set_bypass(false);

    pictest_run run{.buffers_per_channel = buffers,
                    .total_rows = buffers * rows_per_buffer,
                    .rows_per_buffer = rows_per_buffer,
                    .pixels_per_row = pixels_per_row,
                    .bytes_per_row = 2 * pixels_per_row};
    pictest_set_colors(cmode, run);
    scanlog_print1("PIC WDMA %d channel prnudsnu test of rows=%d bytes_per_row=%d total_bytes=%d\n",
                   static_cast<int>(run.channels.size()), run.total_rows, run.bytes_per_row,
                   run.total_rows * run.bytes_per_row);
    SCANERR scerr = pictest_setup_dma(run);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    setup_shading(config);

    tables table{pixels_per_row * static_cast<std::uint32_t>(run.channels.size())};
    DBG_ASSERT_TEXT("retcode==0", table.are_there());
    for (std::uint32_t i = 0; i < table.entries; ++i) {
        // The values wrap within their 12 bits: a gain that starts at 3000 is back at 0 in entry
        // 1096.
        table.prnu[i] = static_cast<std::uint16_t>((start.prnu + i) & table_value_mask);
        table.dsnu[i] = static_cast<std::uint16_t>((start.dsnu + i) & table_value_mask);
        table.quad[i] = start.quad;
    }
    pic_prnudsnu_encode_lut(config.total_bits, 0, table.entries, table.prnu, table.dsnu, table.quad,
                            {table.lut, table.lut_bytes()});
    load_table(table);

    pic_interrupt_enable();
    // All rows are sent before the first buffer is collected, so a channel's buffers must hold the
    // whole run: 3 buffers of 3 rows for 9 rows.
    pictest_prnudsnu_feeder(run, start.pixel);
    collect(run, start.pixel, table, config);

    pic_interrupt_disable();
    for (std::uint8_t channel : run.channels)
        pic_wdma_channel_disable(channel);
    pic_wdma_close();
    // The table is freed only when the function returns, which is after this reset.
    pictest_pic_reset();
}

void pictest_prnudsnu()
{
    constexpr std::uint32_t pixels = 5120;
    prnudsnu_config config = pic_prnudsnu_config_init();
    // Without an offset the gain is just twice the table's value: 471 gives 942 / 32768, and even
    // 4095 stays just below a quarter. So the quadratic term gets small pixels to work on.
    config.prnu_mult = 4;
    config.prnu_shift = 1;
    config.prnu_offset = 0;
    config.dsnu_mult = 2;
    config.quad_sf1 = 111;
    config.quad_sf2 = 55;
    run_prnudsnu_test(SCAN_CMODE_MONO, pixels,
                      {.prnu = 471, .dsnu = 260, .quad = quad_sign | 51, .pixel = 4100}, config);

    config = pictest_scan_config();
    run_prnudsnu_test(SCAN_CMODE_MONO, pixels, {.prnu = 0, .dsnu = 100, .pixel = 20000}, config);
    // Exercises the upper limit: the first pixel has a gain of 1 + 3000 / 1024, which would make
    // 235781 of 60000, and is cut to 65535.
    run_prnudsnu_test(SCAN_CMODE_COLOR, pixels, {.prnu = 3000, .dsnu = 0, .pixel = 60000}, config);
}
