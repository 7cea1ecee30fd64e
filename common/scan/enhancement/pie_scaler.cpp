// pie_scaler.cpp: the registers of PIE's scaler.
#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// The phases are for interpolating, the periods for averaging.
enum scale_register : std::uint32_t {
    CFG = PIE_SCALE_CFG,
    INXY = PIE_SCALE_CFG + 0x04,      // pixels of a row and rows of a strip that enter
    OUTX = PIE_SCALE_CFG + 0x08,      // pixels of a row that leaves
    FILLC1C2 = PIE_SCALE_CFG + 0x0C,  // the colour behind the end of each row
    FILLC0 = PIE_SCALE_CFG + 0x10,
    SCALEX = PIE_SCALE_CFG + 0x14,  // also holds the edge pixels
    SCALEY = PIE_SCALE_CFG + 0x18,
    SXMN = PIE_SCALE_CFG + 0x1C,  // the scales less 1, for interpolating
    SYMN = PIE_SCALE_CFG + 0x20,
    TX = PIE_SCALE_CFG + 0x24,  // the phases to begin with
    TY = PIE_SCALE_CFG + 0x28,
    CURRDX = PIE_SCALE_CFG + 0x2C,  // the phases as they are now
    CURRDY = PIE_SCALE_CFG + 0x30,
    INITYPER = PIE_SCALE_CFG + 0x34,  // the vertical period to begin with
    CURRYPER = PIE_SCALE_CFG + 0x3C,  // and as it is now
};
// All registers from CFG on. The driver doesn't use CURRXPER and OBS.
constexpr const char *register_names[] = {
    "CFG", "INXY", "OUTX",   "FILLC1C2", "FILLC0",   "SCALEX",   "SCALEY",   "SXMN", "SYMN",
    "TX",  "TY",   "CURRDX", "CURRDY",   "INITYPER", "CURRXPER", "CURRYPER", "OBS"};

constexpr unsigned linear_bit = 8;
constexpr register_place row_pixels{0, 18};       // of INXY and OUTX
constexpr register_place strip_rows{24, 5};       // of INXY
constexpr register_place edge_pixels{24, 4};      // of SCALEX, for interpolating
constexpr std::uint32_t cfg_for_scans = 0x70000;  // nobody knows what these bits do
constexpr std::uint32_t one = pie_scale_one;

std::uint32_t word(std::int32_t value)
{
    return static_cast<std::uint32_t>(value);
}

}  // namespace

void pie_xy_reset()
{
    bus_write32(CFG, PIE_SCALE_CFG_R);
    pie_fill(INXY, (TY - INXY) / 4 + 1);
    bus_write32(INITYPER, one);
    pie_xy_set_bypass(true);
}

void pie_xy_set_bypass(bool on)
{
    register_set_bit(CFG, pie_bypass_bit, on);
}

void pie_xy_scale(const pie_scale *scale, std::int32_t pixels_in, std::int32_t strip_rows_in,
                  std::int32_t rows_in, std::int32_t extra_pad, int mode, std::int32_t *pixels_out,
                  std::int32_t strip_rows_out, std::int32_t *rows_out)
{
    const auto &[x_numer, x_denom, y_numer, y_denom, x_scale, y_scale] = *scale;
    const bool linear = mode == PIE_XY_SCALER_LINEAR;
    scanlog_print2("%s ssi=%d sso=%d x=%d/%d y=%d/%d mode=%s\n", __func__, strip_rows_in,
                   strip_rows_out, x_numer, x_denom, y_numer, y_denom, linear ? "linear" : "rapr");
    DBG_ASSERT_TEXT("scaler_mode==PIE_XY_SCALER_RAPR",
                    !linear || (x_numer >= x_denom && y_numer >= y_denom));
    DBG_ASSERT_TEXT("PIE_SCALE_SCALEX_SCALE(scale->x_scale)==scale->x_scale",
                    x_scale != 0 && x_scale <= pie_largest_scale);
    DBG_ASSERT_TEXT("PIE_SCALE_SCALEY_SCALE(scale->y_scale)==scale->y_scale",
                    y_scale != 0 && y_scale <= pie_largest_scale);
    DBG_ASSERT_TEXT("strip_size_out==(strip_size_in * scale->y_scale) / (1<<16)",
                    strip_rows_out == pie_xy_calc_strip_rows_out(strip_rows_in, y_scale, mode));

    pie_xy_set_bypass(true);
    register_write(INXY, {row_pixels(word(pixels_in)), strip_rows(word(strip_rows_in))});
    bus_write32(SCALEX, x_scale);
    bus_write32(SCALEY, y_scale);
    pie_xy_calc_expected_pixels(pixels_in, x_scale, mode, pixels_out);
    *pixels_out = pie_pad_pixels(*pixels_out + extra_pad);
    register_write(OUTX, {row_pixels(word(*pixels_out))});
    pie_xy_calc_expected_rows(rows_in, y_scale, mode, rows_out);
    bus_write32(FILLC0, 0xFF);  // white
    bus_write32(FILLC1C2, 0xFF00FF);
    bus_write_bits(CFG, cfg_for_scans, cfg_for_scans);
    register_set_bit(CFG, linear_bit, linear);

    std::int32_t x_edge = linear ? pie_xy_calc_edge_pixels(x_numer, x_denom) : 0;
    std::int32_t y_edge = linear ? pie_xy_calc_edge_pixels(y_numer, y_denom) : 0;
    if (linear) {
        bus_write32(SXMN, x_scale - one);
        bus_write32(SYMN, y_scale - one);
        register_set(SCALEX, {edge_pixels(word(x_edge))});
    }
    pie_xy_set_bypass(false);
    if (linear) {  // the phases count only while the scaler is on
        bus_write32(TX, word(pie_xy_first_phase(x_scale, x_edge)));
        bus_write32(TY, word(pie_xy_first_phase(y_scale, y_edge)));
    }
    if (scanlog_get_level() >= 2)
        pie_xy_dump();
}

void pie_xy_dump()
{
    for (std::uint32_t i = 0; i < std::size(register_names); ++i)
        dbg_printf("%s=0x%x%s", register_names[i], bus_read32(CFG + 4 * i),
                   i + 1 < std::size(register_names) ? " " : "\n");
}

void pie_xy_save_context(pie_xy_context *context)
{
    *context = {.y_phase = bus_read32(CURRDY),
                .x_phase = bus_read32(CURRDX),
                .y_period = bus_read32(CURRYPER)};
}

void pie_xy_restore_context(const pie_xy_context *context)
{
    bus_write32(TY, context->y_phase);
    bus_write32(TX, context->x_phase);
    bus_write32(INITYPER, context->y_period);
}
