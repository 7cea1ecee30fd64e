#include "common/scan/pipeline/piehp.h"

#include <array>

#include "common/base/debug/assert.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/support/scanlog.h"

namespace {

struct {
    std::uint32_t bpp = 1;
    bool doubling = false;
    std::uint8_t inverted = 0;  // 0xFF: complement every byte
    // For even and odd pixels: a darker pixel is set. Their difference makes the pattern.
    std::array<std::uint8_t, 2> thresholds{};
} halftone;

constexpr std::uint8_t even_threshold = 127;
constexpr int odd_threshold = 14, odd_step = 10;  // for each level: higher ones are darker
constexpr std::uint8_t usual_brightness = 5, most_brightness = 9;  // beyond, it's the usual one

template <std::uint32_t bpp, bool doubling>
void convert_row(const std::uint8_t *from, std::uint8_t *to, std::uint32_t to_bytes)
{
    constexpr std::uint32_t pixels = 8 / bpp, set = (1u << bpp) - 1;
    for (std::uint32_t i = 0; i < to_bytes; ++i) {
        std::uint32_t packed = 0;
        for (std::uint32_t k = 0; k < pixels; ++k) {
            const std::uint32_t x = i * pixels + k;
            const std::uint8_t grey = from[doubling ? x / 2 : x];
            packed = packed << bpp | (grey < halftone.thresholds[x % 2] ? set : 0);
        }
        to[i] = static_cast<std::uint8_t>(packed ^ halftone.inverted);
    }
}

template <std::uint32_t bpp>
void convert_with_depth(const std::uint8_t *from, std::uint8_t *to, std::uint32_t to_bytes)
{
    if (halftone.doubling)
        convert_row<bpp, true>(from, to, to_bytes);
    else
        convert_row<bpp, false>(from, to, to_bytes);
}

void convert(const std::uint8_t *from, std::uint8_t *to, std::uint32_t to_bytes)
{
    if (halftone.bpp == 1)
        convert_with_depth<1>(from, to, to_bytes);
    else if (halftone.bpp == 2)
        convert_with_depth<2>(from, to, to_bytes);
    else
        convert_with_depth<4>(from, to, to_bytes);
}

scan_data_type data_type(std::uint32_t bpp)
{
    return bpp == 1   ? SCAN_DATA_TYPE_HP1BPP
           : bpp == 2 ? SCAN_DATA_TYPE_HP2BPP
                      : SCAN_DATA_TYPE_HP4BPP;
}

void set_up(const scanvar &sv)
{
    std::uint8_t brightness = sv.copy_brightness;
    if (brightness == 0 || brightness > most_brightness)
        brightness = usual_brightness;
    halftone = {.bpp = sv.hp_bpp,
                .doubling = sv.hp_horiz_rep,
                .inverted = static_cast<std::uint8_t>(sv.hp_alg_invert_data ? 0xFF : 0),
                .thresholds = {even_threshold,
                               static_cast<std::uint8_t>(odd_threshold + odd_step * brightness)}};
    scanlog_print2("piehp_set_up depth=%d invert=%d\n", halftone.bpp, sv.hp_alg_invert_data);
}

}  // namespace

row_stage piehp{
    .convert = convert, .read = {.tag = ICEBUF_HP_RDMA}, .write = {.tag = ICEBUF_HP_WDMA}};

piehp_row piehp_calc_row(std::int32_t ppr, std::uint32_t bpp, bool doubling)
{
    scanlog_print2("%s ppr=%d bpp=%d\n", __func__, ppr, bpp);
    DBG_ASSERT_VALUE(bpp == 1 || bpp == 2 || bpp == 4, bpp);
    const auto per_byte = static_cast<std::int32_t>(8 / bpp);
    const std::int32_t unit = static_cast<std::int32_t>(ICE_DMA_BYTE_ALIGN) * per_byte;
    const std::int32_t pixels = doubling ? 2 * ppr : ppr;
    const std::int32_t out = (pixels + unit - 1) / unit * unit;
    const std::int32_t in = doubling ? out / 2 : out;
    return {.pixels_in = in, .pixels_out = out, .bytes_in = in, .bytes_out = out / per_byte};
}

void piehp_onetime_init()
{
    row_stage_init<piehp, SMSG_HP_RDMA_DATA, SMSG_HP_WDMA_DATA>("hprdma", "hpwdma");
}

bool piehp_open(const scanvar &sv, const piehp_row &row, int buffers, std::int32_t total_rows,
                std::uint32_t rows_per_buffer)
{
    set_up(sv);
    if (!row_stage_open(piehp, pipe_channels(1), buffers, total_rows,
                        static_cast<std::uint32_t>(row.bytes_in),
                        static_cast<std::uint32_t>(row.bytes_out)))
        return false;
    if (scanpipe.use_cutter)
        row_stage_run_forever(piehp);
    piehp.write.manager_channels[0].dtype = data_type(sv.hp_bpp);
    return row_stage_start(piehp, buffers, rows_per_buffer);
}
