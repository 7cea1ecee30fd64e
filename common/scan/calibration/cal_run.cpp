// cal_run.cpp: puts the results of a calibration into the hardware for a scan.
#include "common/scan/calibration/cal_run.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/calibration/cal_cache.h"
#include "common/scan/calibration/cal_table.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"

namespace {

bool cal_too_many_bad_pixels;
bool cisx_started;

// The table of the running scan, when it lies in the fast memory.
std::span<std::uint8_t> fast_table;
constexpr std::int32_t fast_instance = 0;  // there is never a second one

// What a host has set wins over what was measured. A grey scan has one value, which is then that of
// each lamp.
template <class T, class Set>
scan_triple<T> choose(const scanvar &sv, bool is_set, const scan_triple<Set> &set, const char *text,
                      const scan_triple<T> &measured)
{
    if (!is_set)
        return measured;
    scanlog_print2("%s", text);
    const bool is_grey = sv.cmode == SCAN_CMODE_MONO;
    scan_triple<T> chosen;
    for (unsigned i = 0; i < chosen.size(); ++i)
        chosen[i] = static_cast<T>(set[is_grey ? 0 : i]);
    return chosen;
}

void set_sensor(const scanvar &sv, const cal_cache_entry &entry)
{
    scanimg_set_analog_offset(scanimg_only_sensor,
                              choose(sv, sv.cal_analog_offset_valid, sv.cal_analog_offset,
                                     "overriding cal analog offset\n", entry.offset));
    scanimg_set_analog_gain(scanimg_only_sensor,
                            choose(sv, sv.cal_analog_gain_valid, sv.cal_analog_gain,
                                   "overriding cal analog gain\n", cal_gain_percents(entry.gain)));
    scanimg_set_led_enable(scanimg_only_sensor, {true, true, true});
    scanimg_set_exposure(scanimg_only_sensor, choose(sv, sv.cal_led_exp_valid, sv.cal_led_exp,
                                                     "overriding cal led exp\n", entry.led_exp));
    scanimg_set_led_duty(scanimg_only_sensor, choose(sv, sv.cal_led_pwm_valid, sv.cal_led_pwm,
                                                     "overriding cal led pwm\n", entry.led_pwm));
}

// "scan ds set cal_debug 2" shows the window.
void print_window(const scanvar &sv, const cal_cache_entry &entry)
{
    std::int32_t debug;
    scands_get_or_default("cal_debug", debug, 0);
    if (debug <= 1)
        return;
    const scan_rectangle &inches = sv.user_area_hinch, &pixels = sv.scan_area_pixels;
    scanlog_print1("init_pdlut_using_cached cached orig=%p cur=%p width=%d\n", entry.prnudsnu_lut,
                   entry.cur_prnudsnu_lut, entry.pixels);
    scanlog_print1("init_pdlut_using_cached hinch x=%ld y=%ld width=%ld height=%ld\n", inches.x,
                   inches.y, inches.width, inches.height);
    scanlog_print1("init_pdlut_using_cached pixel x=%ld y=%ld width=%ld height=%ld\n", pixels.x,
                   pixels.y, pixels.width, pixels.height);
}

// Copies the scan's window out of the table of whole lines. Returns the copy's size.
std::uint32_t cut_table(const scanvar &sv, const cal_cache_entry &entry)
{
    sensor_margins margins;
    const SCANERR scerr = scansen_get_margins(sv.hw_dpi_horiz, margins);
    DBG_ASSERT_TEXT("retcode==0", scerr == SCANERR_NONE);
    scanlog_print2("init_pdlut_using_cached sensor margins left=%ld active=%ld right=%ld\n",
                   margins.left, margins.active, margins.right);
    print_window(sv, entry);
    const scan_rectangle area = scanvar_get_pixel_area(sv);
    const auto last = static_cast<std::int32_t>(entry.pixels) - 1;
    std::uint8_t *to = entry.cur_prnudsnu_lut;
    DBG_ASSERT_TEXT("src_width >= dst_width", static_cast<std::uint32_t>(area.width) <=
                                                  cal_get_widest_window(sv.hw_dpi_horiz));
    for (unsigned plane = 0; plane < entry.planes(); ++plane) {
        const std::uint8_t *from = entry.prnudsnu_lut + plane * entry.plane_bytes();
        for (std::int32_t x = area.x - margins.left; x < area.x - margins.left + area.width; ++x) {
            const auto pixel = static_cast<std::uint32_t>(std::clamp(x, 0, last));
            to = std::copy_n(from + pixel * lut_bytes_per_pixel, lut_bytes_per_pixel, to);
        }
    }
    return static_cast<std::uint32_t>(to - entry.cur_prnudsnu_lut);
}

// Into the fast memory, when it has room.
const std::uint8_t *place_table(std::uint8_t *table, std::uint32_t bytes)
{
    auto fast =
        static_cast<std::uint8_t *>(scanmem_fast_alloc(SCANMEM_SHADING, bytes, fast_instance));
    scanlog_print2("init_pdlut_using_cached using numbytes=%d of %s memory\n", bytes,
                   fast ? "fast" : "regular");
    if (fast) {
        std::copy_n(table, bytes, fast);
        fast_table = {fast, bytes};
        table = fast;
    }
    cpu_dcache_clean_range(table, bytes);
    return table;
}

void correct_shading(const scanvar &sv, const cal_cache_entry &entry)
{
    const std::uint32_t flags = scan_get_debug_flags();
    pic_prnudsnu_set_bypass_prnu(flags & SCAN_CONFIG_NOPRNU);
    pic_prnudsnu_set_bypass_dsnu(flags & SCAN_CONFIG_NODSNU);
    pic_prnudsnu_set_bypass_quad(true);
    pic_prnudsnu_set_bypass_all(false);
    pic_prnudsnu_dma_enable(false);
    pic_prnudsnu_dma_reset();
    const std::uint32_t bytes = cut_table(sv, entry);
    pic_prnudsnu_dma_set_length(bytes);
    pic_prnudsnu_dma_set_lut(place_table(entry.cur_prnudsnu_lut, bytes));
    pic_prnudsnu_dma_enable(true);
    pic_prnudsnu_dma_start();
}

void cal_cache_apply(const cal_cache_entry &entry)
{
    const scanvar &sv = scanvar_current();
    set_sensor(sv, entry);
    if (scan_get_debug_flags() & SCAN_CONFIG_NOPC)
        cal_pic_bypass_all();
    else
        correct_shading(sv, entry);
}

SCANERR start_interleave(const scanvar &sv)
{
    cisxsensor sensor;
    if (SCANERR scerr = scansen_get_cisx_conf(sv.hw_dpi_horiz, sensor); scerr != SCANERR_NONE)
        return scerr;
    cisx_set_cbiout_pace();
    constexpr std::uint32_t num_sensors = 1;
    if (SCANERR scerr = cisx_open(sv.cmode, sensor, num_sensors); scerr != SCANERR_NONE)
        return scerr;
    DBG_ASSERT_TEXT("scanx >= cisx_ppr", scanimg_get_scanx() >= cisx_get_total_pixels());
    cisx_start();
    cisx_started = true;
    return SCANERR_NONE;
}

void cal_cisx_stop()
{
    if (std::exchange(cisx_started, false))
        cisx_close();
}

}  // namespace

SCANERR cal_load_from_cache(std::uint32_t dpi, scan_cmode cmode, bool count_use,
                            std::uint8_t cal_mode, std::uint32_t)
{
    scanlog_print2("%s dpi=%ld cmode=%d\n", __func__, dpi, cmode);
    if (scan_get_debug_flags() & SCAN_CONFIG_NOCAL) {
        scanlog_print2("nocal is set so not loading cached cal\n");
        return SCANERR_NONE;
    }
    if (cal_mode == SCAN_CAL_MODE_OFF) {
        scanlog_print2("cal scanvar is disabled so not loading cached cal\n");
        return SCANERR_NONE;
    }
    cal_cache_entry *entry = cal_cache_lookup(dpi, cmode);
    if (!entry || !entry->valid) {
        scanlog_print1("%s cannot use uninitialied cached entry=%d\n", __func__, dpi);
        return SCANERR_NO_ENTRY;
    }
    cal_cache_apply(*entry);
    if (count_use)
        entry->use_count += 1;
    return SCANERR_NONE;
}

SCANERR cal_cisx_start(const scanvar &sv)
{
    DBG_ASSERT_TEXT("!cisx_started", !cisx_started);
    return scan_get_debug_flags() & SCAN_CONFIG_NOCISX ? SCANERR_NONE : start_interleave(sv);
}

SCANERR prnudsnu_sanity_check(scan_cmode cmode)
{
    if (pic_prnudsnu_get_bypass_all() || pic_prnudsnu_get_bypass_prnu() || pic_marg_get_bypass())
        return SCANERR_NONE;
    const std::uint32_t pixels = pic_marg_get_right() - pic_marg_get_left() + 1;
    const std::uint32_t bits = pic_wdma_get_bitpack_mode() == pic_wdma_16_bits ? 16 : 8;
    const std::uint32_t bytes = pixels * bits / 8;
    scanlog_print2("%s pic wdma bpp=%d\n", __func__, bits);
    scanlog_print2("%s pic ppr=%ld bpr=%ld\n", __func__, pixels, bytes);
    DBG_ASSERT_TEXT("pic_bytes_per_row % ICE_DMA_BYTE_ALIGN == 0", ICE_DMA_IS_ALIGNED(bytes));
    const std::uint32_t length = pic_prnudsnu_dma_get_length();
    const std::uint32_t entries = length / lut_bytes_per_pixel;
    scanlog_print2("%s pdxfer pixels=%ld bytes=%ld\n", __func__, entries, length);
    if (cmode == SCAN_CMODE_MONO)
        DBG_ASSERT_TEXT("pic_prnudsnu_xfer_pixels==pic_pixels_per_row", entries == pixels);
    else
        DBG_ASSERT_TEXT("pic_prnudsnu_xfer_pixels==pic_pixels_per_row*3", entries == pixels * 3);
    return SCANERR_NONE;
}

void cal_config_setup_block()
{
    constexpr std::uint32_t entry_bits = 8 * lut_bytes_per_pixel;
    constexpr std::uint32_t prnu_mult = 64, dsnu_mult = 32, shift = 1, offset = 0x8000;
    constexpr std::uint32_t prnu_scale = 45, dsnu_scale = 4;  // without effect: see pic_shading.h
    pic_prnudsnu_set_prnu_mult_offset(prnu_mult, shift, offset);
    pic_prnudsnu_set_dsnu_mult_offset(dsnu_mult, shift, offset);
    pic_prnudsnu_set_lut_bits(entry_bits);
    pic_prnudsnu_set_pdcr2_bits(entry_bits);
    for (unsigned color = 0; color < 3; ++color) {
        pic_prnudsnu_set_extra_prnu_bits(color, 0);
        pic_prnudsnu_set_scale_prnu(color, prnu_scale);
        pic_prnudsnu_set_scale_dsnu(color, dsnu_scale);
    }
}

void cal_pic_bypass_all()
{
    pic_prnudsnu_set_bypass_all(true);
    pic_prnudsnu_set_pdcr2_bit3(true);
    pic_prnudsnu_set_bypass_bpr(true);
    pic_prnudsnu_set_bypass_prnu(true);
    pic_prnudsnu_set_bypass_dsnu(true);
    pic_prnudsnu_set_bypass_quad(true);
    pic_prnudsnu_dma_reset();
    cal_config_setup_block();
}

void cal_done()
{
    scanlog_print2("%s\n", __func__);
    pic_setup_for_scan();
    cal_pic_bypass_all();
    pic_bdr_set_bypass(true);
    cal_cisx_stop();
    if (!fast_table.empty())
        scanmem_fast_free(SCANMEM_SHADING, fast_table.data(),
                          static_cast<std::uint32_t>(fast_table.size()), fast_instance);
    fast_table = {};
}

bool cal_get_too_many_bad_pixels()
{
    return cal_too_many_bad_pixels;
}

void cal_set_too_many_bad_pixels(bool found)
{
    cal_too_many_bad_pixels = found;
}

bool cal_get_shading_table(std::uint32_t dpi, scan_cmode cmode, cal_shading_table &table)
{
    const cal_cache_entry *entry = cal_cache_lookup(dpi, cmode);
    if (!entry || !entry->valid)
        return false;
    table = {.data = {entry->prnudsnu_lut, std::size_t{entry->planes()} * entry->plane_bytes()},
             .pixels = entry->pixels,
             .bytes_per_pixel = lut_bytes_per_pixel,
             .use_quad = false};
    return true;
}
