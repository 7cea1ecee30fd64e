/*
 * Creates, copies, describes and deletes scanvars, the settings of one scan. They come from
 * scanvar_new or a function built on it, which may return null, and go back through
 * scanvar_delete, which also frees the tables they own. A count under a lock limits how many are
 * alive. The calibration functions add targets to a new scanvar or copy selected fields of an
 * existing one. Named values live in a small array inside the scanvar and need no memory of their
 * own.
 */
#include "common/scan/settings/scanvar.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/settings/scanvar_parts.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int freed_byte = 0x71;
constexpr std::size_t longest_value_name = 31;
// In hundredths of an inch: 8.5 by 11 inches.
constexpr scan_rectangle letter_page{.x = 0, .y = 0, .width = 850, .height = 1100};

// The usual targets of the calibration.
constexpr std::uint16_t white_digital = 51200, black_digital = 1280;
constexpr std::uint16_t white_analog = 25600, black_analog = 1280;
constexpr std::uint16_t blue_white_analog = 23600;  // the blue light is the weakest

// The lock covers the count and also the allocation or release that goes with it, so the two agree
// whenever it is free.
struct {
    tx_mutex lock{.name = "scanvar"};
    int num_allocated = 0;
} scanvars;

// The tables that scanvar_delete frees. One that a scanvar owns but that isn't listed here would
// leak, and one shared by two scanvars would be freed twice.
constexpr uint32_array scanvar::*owned_tables[] = {
    &scanvar::mf_ai_lut,    &scanvar::tcns_lut,       &scanvar::hp_size_lut,
    &scanvar::hp_sbias_lut, &scanvar::hp_density_lut, &scanvar::hp_diffus_lut,
    &scanvar::pic_bdr_lut,  &scanvar::csc_rgb_lut,    &scanvar::csc_r_lut,
    &scanvar::csc_g_lut,    &scanvar::csc_b_lut,
};

// Returns null when too many scanvars are alive, or memory is short.
scanvar *allocate()
{
    mutex_guard guard{scanvars.lock};
    if (scanvars.num_allocated == SCANVAR_STACK_MAX)
        return nullptr;
    void *memory = mem_calloc(1, sizeof(scanvar));
    if (!memory)
        return nullptr;
    // Counted only once the memory is there, so the failures above have nothing to undo.
    scanvars.num_allocated += 1;
    scanlog_print2("%s num_allocated=%d\n", "scanvar_new", scanvars.num_allocated);
    // Constructed in place, in memory from mem_calloc. It must therefore go back through mem_free,
    // not by a delete expression.
    return new (memory) scanvar{};
}

}  // namespace

void scanvar_check(const scanvar *sv)
{
    DBG_ASSERT_TEXT("sv->cookie==SCANVAR_COOKIE", sv && sv->cookie == SCANVAR_COOKIE);
}

// --- life

scanvar *scanvar_new()
{
    scanvar *sv = allocate();
    if (!sv) {
        scanlog_print1("no memory for scanvar!\n");
        return nullptr;
    }
    sv->cookie = SCANVAR_COOKIE;
    sv->id = SCAN_CLASS_PLAIN;
    // A fraction of zeros would have no valid denominator, so a new scanvar starts at full size.
    sv->scale = {{1, 1}, {1, 1}};
    sv->pie_scale = sv->scale;
    sv->user_area_hinch = letter_page;
    sv->pic_bpp = 16;
    scanvar_set_dpi(*sv, 300);
    sv->xy_scaler_mode = PIE_XY_SCALER_RAPR;
    return sv;
}

void scanvar_delete(scanvar *&caller_sv)
{
    // The caller's pointer is null from here on, so it can't be used again by mistake. A null
    // argument fails the check that follows.
    scanvar *sv = std::exchange(caller_sv, nullptr);
    scanvar_check(sv);
    // A stack would be left pointing at freed memory.
    DBG_ASSERT_TEXT("!on_stack", !scanvar_is_stacked(sv));
    scanlog_print2("%s %p %d\n", __func__, sv, sv->id);
    // Must precede the memset below, which wipes the pointers to the tables. Those that were never
    // filled have null data and are skipped.
    for (uint32_array scanvar::*table : owned_tables) {
        if ((sv->*table).data)
            uint32_array_free(sv->*table);
    }
    // Overwrites all fields, the cookie included, so that old settings can't pass for live ones
    // through a stale pointer.
    std::memset(static_cast<void *>(sv), freed_byte, sizeof *sv);
    mutex_guard guard{scanvars.lock};
    mem_free(sv);
    scanvars.num_allocated -= 1;
    DBG_ASSERT_TEXT("num_allocated_scanvars>=0", scanvars.num_allocated >= 0);
    scanlog_print2("%s num_allocated=%d\n", __func__, scanvars.num_allocated);
}

// --- calibration

scanvar *scanvar_new_calibration()
{
    scanvar *sv = scanvar_new();
    if (sv)
        sv->id = SCAN_CLASS_CAL;
    return sv;
}

void scanvar_set_mono_cal_targets(scanvar &sv)
{
    sv.cal_white_digital_valid = sv.cal_black_digital_valid = true;
    sv.cal_white_analog_valid = sv.cal_black_analog_valid = true;
    sv.cal_white_digital = {white_digital};
    sv.cal_black_digital = {black_digital};
    sv.cal_white_analog = {white_analog};
    sv.cal_black_analog = {black_analog};
}

void scanvar_set_color_cal_targets(scanvar &sv)
{
    // Called for the four valid flags. The targets it sets are all replaced below by three values
    // each, one for each colour.
    scanvar_set_mono_cal_targets(sv);
    sv.cal_white_digital = {white_digital, white_digital, white_digital};
    sv.cal_black_digital = {black_digital, black_digital, black_digital};
    sv.cal_white_analog = {white_analog, white_analog, blue_white_analog};
    sv.cal_black_analog = {black_analog, black_analog, black_analog};
}

// One missing digital target is enough to replace all targets, the analog ones and a valid digital
// one included. The analog flags aren't looked at.
void scanvar_complete_cal_targets(scanvar &sv)
{
    if (!sv.cal_white_digital_valid || !sv.cal_black_digital_valid)
        scanvar_set_color_cal_targets(sv);
}

scanvar *scanvar_new_mono_calibration()
{
    scanvar *sv = scanvar_new_calibration();
    if (sv) {
        sv->id = SCAN_CLASS_CAL_MONO;
        sv->cmode = SCAN_CMODE_MONO;
        scanvar_set_mono_cal_targets(*sv);
    }
    return sv;
}

scanvar *scanvar_new_color_calibration()
{
    scanvar *sv = scanvar_new_calibration();
    if (sv) {
        sv->id = SCAN_CLASS_CAL_COLOR;
        sv->cmode = SCAN_CMODE_COLOR;
        scanvar_set_color_cal_targets(*sv);
    }
    return sv;
}

// Makes a new calibration scanvar with only the fields listed below. It has its own id, and no
// tables are copied, so the two can be deleted independently. A new field that calibration needs
// must be added to a list.
scanvar *scanvar_copy_calibration(const scanvar *source)
{
    scanvar_check(source);
    scanvar *sv = scanvar_new_calibration();
    if (!sv)
        return nullptr;
    // Takes pointers to members and assigns each field in turn, from the source to the same field
    // of the new one.
    auto copy = [&](auto... fields) { ((sv->*fields = source->*fields), ...); };
    copy(&scanvar::dpi, &scanvar::hw_dpi_vert, &scanvar::hw_dpi_horiz, &scanvar::cmode,
         &scanvar::user_area_hinch, &scanvar::scan_area_pixels, &scanvar::scale, &scanvar::pic_bpp,
         &scanvar::job_type);
    copy(&scanvar::cal_white_digital_valid, &scanvar::cal_white_digital,
         &scanvar::cal_black_digital_valid, &scanvar::cal_black_digital,
         &scanvar::cal_white_analog_valid, &scanvar::cal_white_analog,
         &scanvar::cal_black_analog_valid, &scanvar::cal_black_analog, &scanvar::cal_mode);
    // Each result goes along with its valid flag, since the value means nothing without it.
    copy(&scanvar::cal_analog_offset_valid, &scanvar::cal_analog_offset,
         &scanvar::cal_analog_gain_valid, &scanvar::cal_analog_gain, &scanvar::cal_led_pwm_valid,
         &scanvar::cal_led_pwm, &scanvar::cal_led_exp_valid, &scanvar::cal_led_exp);
    return sv;
}

// --- questions

scan_data_type scanvar_get_data_type(const scanvar &sv)
{
    // The HP settings win over the PIE ones: with use_hp set, neither pieout nor the colour mode
    // matters. pieout counts only with use_pie, and without either the colour mode decides.
    if (sv.use_hp) {
        DBG_ASSERT_TEXT_VALUE("0", sv.hp_bpp == 1 || sv.hp_bpp == 2 || sv.hp_bpp == 4, sv.hp_bpp);
        return sv.hp_bpp == 1   ? SCAN_DATA_TYPE_HP1BPP
               : sv.hp_bpp == 2 ? SCAN_DATA_TYPE_HP2BPP
                                : SCAN_DATA_TYPE_HP4BPP;
    }
    if (!sv.use_pie)
        return sv.cmode == SCAN_CMODE_COLOR ? SCAN_DATA_TYPE_PLANAR : SCAN_DATA_TYPE_MONO;
    switch (sv.pieout) {
    case PIE_PIXEL_XRGB:
        return SCAN_DATA_TYPE_XRGB;
    case PIE_PIXEL_RGBX:
        return SCAN_DATA_TYPE_RGBX;
    case PIE_PIXEL_MONO:
        return SCAN_DATA_TYPE_MONO;
    case PIE_PIXEL_PLANE:
        return SCAN_DATA_TYPE_PLANAR;
    case PIE_PIXEL_RGB:
        return SCAN_DATA_TYPE_RGB;
    }
    // Reached only with a pieout outside the cases above. The function has no value to return
    // then, so this call mustn't come back.
    dbg_assert_value("0", __FILE__, __LINE__, sv.pieout);
}

void scanvar_print(const scanvar &sv)
{
    const auto &[x, y, width, height] = sv.user_area_hinch;
    scanlog_print1("%s %p id=%d dpi=%d type=%d area={%ld,%ld,%ld,%ld} scale=%d/%d,%d/%d\n",
                   __func__, &sv, sv.id, sv.dpi, sv.cmode, x, y, width, height, sv.scale.x.numer,
                   sv.scale.x.denom, sv.scale.y.numer, sv.scale.y.denom);
}

// --- named values

SCANERR scanvar_set_named_value(scanvar &sv, const char *name, std::uint8_t value)
{
    // Looks at 32 characters at most, so a name without an end isn't read further. 31 characters
    // pass and 32 are refused, which bounds the strcpy below to 32 bytes with its final 0.
    if (strnlen(name, longest_value_name + 1) > longest_value_name)
        return SCANERR_INVALID_PARAM;
    for (scanvar::named_value &entry : sv.named_values) {
        if (entry.name[0] != 0 && !std::string_view{entry.name}.starts_with(name))
            continue;
        // An empty entry is the first free one, as they are filled from the front. An existing
        // entry keeps its name and gets only the new value.
        if (entry.name[0] == 0)
            std::strcpy(entry.name, name);
        entry.value = value;
        return SCANERR_NONE;
    }
    // No entry matched and none was free.
    return SCANERR_OUT_OF_MEMORY;
}

SCANERR scanvar_get_named_value(const scanvar &sv, const char *name, std::uint8_t &value)
{
    if (strnlen(name, longest_value_name + 1) > longest_value_name)
        return SCANERR_INVALID_PARAM;
    for (const scanvar::named_value &entry : sv.named_values) {
        if (entry.name[0] != 0 && std::string_view{entry.name}.starts_with(name)) {
            value = entry.value;
            return SCANERR_NONE;
        }
    }
    // `value` is left as the caller had it, so a default set beforehand survives.
    return SCANERR_NO_ENTRY;
}
