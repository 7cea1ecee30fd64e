// pie_packing.cpp: how the block unpacks the samples that it reads ("pogo"), and packs those that
// it writes ("depogo").
#include "common/base/debug/assert.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"

namespace {

constexpr register_place pixel_format{0, 3};   // of both configurations
constexpr register_place is_packed_rgb{3, 1};  // of PIE_DEPOGOIZER_CFG
constexpr register_place strip_rows{24, 5};    // of PIE_DEPOGOIZER_STRIPP, like the next two
constexpr register_place row_pixels{0, 18};
constexpr unsigned scaled_bit = 31;

constexpr std::uint32_t packed_rgb = 1;

// What both registers call a scan_pieout.
std::uint32_t format_code(scan_pieout pieout)
{
    // The codes are the registers' own. A layout without a case here halts, so none reaches a
    // register without a code.
    switch (pieout) {
    case PIE_PIXEL_XRGB:
        return 3;
    case PIE_PIXEL_RGBX:
        return 2;
    case PIE_PIXEL_MONO:
        return 0;
    case PIE_PIXEL_PLANE:
        return 4;
    case PIE_PIXEL_RGB:
        return packed_rgb;
    default:
        DBG_ASSERT_TEXT_VALUE("0", false, pieout);
    }
}

}  // namespace

// Says how samples come in from memory. Returns the depth code that it has written, not the number
// of bits: 16 gives pie_depth_16.
std::uint32_t pie_pogo_config(int sample_bits, scan_pieout layout)
{
    DBG_ASSERT_TEXT_VALUE("0", sample_bits == 8 || sample_bits == 16, sample_bits);
    std::uint32_t depth = sample_bits == 8 ? pie_depth_8 : pie_depth_16;
    register_write(PIE_POGOIZER_CFG, {pie_sample_depth(depth), pixel_format(format_code(layout))});
    return depth;
}

void pie_depogo_config(scan_pieout pieout, std::uint32_t strip_size_out, std::uint32_t pixels_out)
{
    DBG_ASSERT(strip_size_out <= PIE_WDMA_MAX_ROWS);
    // Planes can be read but not written: the output is either grey or has its colours side by
    // side.
    DBG_ASSERT_TEXT_VALUE("0", pieout != PIE_PIXEL_PLANE, pieout);
    std::uint32_t format = format_code(pieout);
    // The packed bit is set for PIE_PIXEL_RGB alone, since no other layout has code 1. Samples
    // leave with 8 bits, whatever depth came in.
    register_write(PIE_DEPOGOIZER_CFG, {pixel_format(format), is_packed_rgb(format == packed_rgb),
                                        pie_sample_depth(pie_depth_8)});
    register_write(PIE_DEPOGOIZER_STRIPP, {strip_rows(strip_size_out), row_pixels(pixels_out)});
}

// The bit shares its register with the strip's rows and the row's pixels, so it is changed on its
// own here.
void pie_depogo_set_scaled(bool on)
{
    register_set_bit(PIE_DEPOGOIZER_STRIPP, scaled_bit, on);
}
