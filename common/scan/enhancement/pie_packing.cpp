// pie_packing.cpp: how the block unpacks the samples that it reads ("pogo"), and packs those that
// it writes ("depogo").
#include "common/base/debug/assert.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"

namespace {

constexpr std::uint32_t packed_rgb = 1;  // goes with bit 3 of the packer's configuration
constexpr unsigned scaled_bit = 31;

// What both registers call a scan_pieout.
std::uint32_t format_code(int pieout)
{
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
        DBG_ASSERT_TEXT_VALUE("0", !"a pixel format", pieout);
    }
}

}  // namespace

std::uint32_t pie_pogo_config(int sample_bits, int layout)
{
    DBG_ASSERT_TEXT_VALUE("0", sample_bits == 8 || sample_bits == 16, sample_bits);
    std::uint32_t depth = sample_bits == 8 ? pie_depth_8 : pie_depth_16;
    register_write(PIE_POGOIZER_CFG, {{4, 3, depth}, {0, 3, format_code(layout)}});
    return depth;
}

void pie_depogo_config(int pieout, std::uint32_t strip_size_out, std::uint32_t pixels_out)
{
    DBG_ASSERT(strip_size_out <= PIE_WDMA_MAX_ROWS);
    DBG_ASSERT_TEXT_VALUE("0", pieout != PIE_PIXEL_PLANE, pieout);
    std::uint32_t format = format_code(pieout);
    register_write(PIE_DEPOGOIZER_CFG,
                   {{0, 3, format}, {3, 1, format == packed_rgb}, {4, 3, pie_depth_8}});
    register_write(PIE_DEPOGOIZER_STRIPP, {{24, 5, strip_size_out}, {0, 18, pixels_out}});
}

void pie_depogo_set_scaled(bool on)
{
    register_set_bit(PIE_DEPOGOIZER_STRIPP, scaled_bit, on);
}
