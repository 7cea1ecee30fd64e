/*
 * Keeps calibration results for a fixed set of resolutions and colour modes, so that later scans
 * can use them again. A caller looks up an entry, allocates its two tables, and stores the
 * settings once a calibration has succeeded, which makes the entry valid. Staleness is judged by
 * use and age, and emptying the entry returns its memory. A flush isn't done on the spot but sent
 * as a debug message to the scan task, whose handler is registered by cal_cache_init.
 */
#include "common/scan/calibration/cal_cache.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/calibration/cal_table.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t g_cal_cache_timeout = 4 * 60 * 60;  // in seconds
constexpr std::uint32_t g_cal_cache_max_use_count = 100;

// Entries are never added or removed. A lookup for another resolution finds nothing, so callers
// must be ready for null.
cal_cache_entry cal_cache[] = {
    {.hres = 300, .cmode = SCAN_CMODE_MONO},  {.hres = 300, .cmode = SCAN_CMODE_COLOR},
    {.hres = 600, .cmode = SCAN_CMODE_MONO},  {.hres = 600, .cmode = SCAN_CMODE_COLOR},
    {.hres = 1200, .cmode = SCAN_CMODE_MONO}, {.hres = 1200, .cmode = SCAN_CMODE_COLOR},
};

// Ties cal_cache_flush to the handler, so cal_cache_init must have run before the first flush.
std::uint32_t flush_request;

std::uint32_t get_seconds()
{
    return tx_time_get() / TX_TICKS_PER_SECOND;
}

}  // namespace

std::uint32_t cal_cache_entry::plane_bytes() const
{
    // The size of one colour's plane; a table holds planes() of them one after the other.
    return pixels * lut_bytes_per_pixel;
}

std::uint32_t cal_get_widest_window(std::uint32_t dpi)
{
    sensor_margins margins;
    const SCANERR scerr = scansen_get_margins(dpi, margins);
    DBG_ASSERT_TEXT("retcode==0", scerr == SCANERR_NONE);
    // Counts from the sensor's first pixel, so it takes in the left margin as well as the active
    // part.
    return static_cast<std::uint32_t>(margins.left + margins.active);
}

cal_cache_entry *cal_cache_lookup(std::uint32_t dpi, scan_cmode cmode)
{
    auto entry = std::ranges::find_if(cal_cache, [=](const cal_cache_entry &candidate) {
        return candidate.hres == dpi && candidate.cmode == cmode;
    });
    return entry == std::end(cal_cache) ? nullptr : entry;
}

cal_error cal_cache_allocate(cal_cache_entry &entry, std::uint32_t pixels)
{
    DBG_ASSERT_TEXT("pCCase->pixels_to_scan > 0", pixels > 0);
    // The entry must have been emptied before, or its old tables would be lost.
    DBG_ASSERT_TEXT("cached_cal->prnudsnu_lut==NULL", !entry.prnudsnu_lut);
    DBG_ASSERT_TEXT("cached_cal->cur_prnudsnu_lut==NULL", !entry.cur_prnudsnu_lut);
    entry.pixels = pixels;
    const std::uint32_t bytes = entry.planes() * entry.plane_bytes();
    entry.prnudsnu_lut = ice_dma_alloc_system(bytes);
    // Sized for the widest window at this resolution, not for `pixels`, so the two tables can
    // differ in length.
    entry.cur_prnudsnu_lut = ice_dma_alloc_system(entry.planes() * lut_bytes_per_pixel *
                                                  cal_get_widest_window(entry.hres));
    if (entry.prnudsnu_lut && entry.cur_prnudsnu_lut) {
        // Only the first table is cleared. The contents of the other count for nothing until
        // someone writes them.
        std::fill_n(entry.prnudsnu_lut, bytes, 0);
        return CALERR_NONE;
    }
    scanlog_print1("%s failed to get bytes=%d for prnudsnu lut\n", "cal_setup", bytes);
    // One of the two allocations may have succeeded, and this gives it back.
    cal_cache_empty(entry);
    return CALERR_NO_MEMORY;
}

// Copies the settings only. The tables must be complete by now, because the last line declares the
// entry valid.
void cal_cache_store(cal_cache_entry &entry, const calibration_case &cal)
{
    entry.gain = cal.gain;
    entry.led_pwm = cal.pwm;
    entry.led_exp = cal.exp;
    entry.offset = cal.offset;
    // Use and age start afresh with each calibration.
    entry.use_count = 0;
    entry.creation_time = get_seconds();
    entry.valid = true;
}

void cal_cache_empty(cal_cache_entry &entry)
{
    entry.valid = false;  // first: others may read a valid table
    scanmem_free(entry.prnudsnu_lut);
    scanmem_free(entry.cur_prnudsnu_lut);
}

// Judges only use and age and doesn't look at `valid`, so the caller has to check that as well.
bool cal_cache_is_stale(const cal_cache_entry &entry)
{
    static constexpr char who[] = "do_cal";
    const std::uint32_t now = get_seconds();
    // A count of exactly 100 is still accepted; 101 is stale.
    if (entry.use_count > g_cal_cache_max_use_count) {
        scanlog_print2("%s=true: use_count = %d, g_cal_cache_max_use_count=%d\n", who,
                       entry.use_count, g_cal_cache_max_use_count);
        return true;
    }
    // The limit itself counts as expired: an entry made at second 1,000 is stale from second
    // 15,400 on, four hours later.
    if (now - entry.creation_time >= g_cal_cache_timeout) {
        scanlog_print2("%s=true: timer expired - curr=%d, created=%d, timeout=%d\n", who, now,
                       entry.creation_time, g_cal_cache_timeout);
        return true;
    }
    scanlog_print2("%s: use_count=%d max_use_count=%d, curr=%d, created=%d, timeout=%d\n", who,
                   entry.use_count, g_cal_cache_max_use_count, now, entry.creation_time,
                   g_cal_cache_timeout);
    return false;
}

// --- debugging

void cal_cache_print(std::uint32_t hres, scan_cmode cmode)
{
    scanlog_print1("%s %d %d\n", __func__, hres, cmode);
    const cal_cache_entry *entry = cal_cache_lookup(hres, cmode);
    if (!entry)
        return;
    auto print_colors = [](const char *format, const auto &triple) {
        scanlog_print1(format, triple[0], triple[1], triple[2]);
    };
    scanlog_print1("hres=%d cmode=%d\n", entry->hres, entry->cmode);
    print_colors("led exps: red=%d green=%d blue=%d\n", entry->led_exp);
    print_colors("led pwms: red=%d green=%d blue=%d\n", entry->led_pwm);
    print_colors("offsets: red=%d green=%d blue=%d\n", entry->offset);
    print_colors("gains: red=%d green=%d blue=%d\n", cal_gain_percents(entry->gain));
    scanlog_print1("pixels=%d numbytes=%d prnudsnu_lut=%p cur_prnudsnu_lut=%p\n", entry->pixels,
                   entry->plane_bytes(), entry->prnudsnu_lut, entry->cur_prnudsnu_lut);
    scanlog_print1("use_count=%d creation_time=%ld\n", entry->use_count, entry->creation_time);
    const std::uint8_t *lut = entry->prnudsnu_lut;
    if (entry->cmode == SCAN_CMODE_MONO)
        scanlog_print1("mono=%p\n", lut);
    else
        scanlog_print1("red=%p green=%p blue=%p\n", lut, lut + entry->plane_bytes(),
                       lut + 2 * entry->plane_bytes());
}

// A running scan may use the tables, so the scan task empties them when it is free.
SCANERR cal_cache_flush()
{
    std::uint32_t id;
    // The result tells whether the request was accepted, not that the tables are gone. The id has
    // to be taken but isn't used.
    return scantask_add_request({.msgType = SMSG_DEBUG, .param1 = flush_request}, id);
}

void cal_cache_init()
{
    // The same number is registered here and sent by cal_cache_flush, so it must be drawn before
    // the handler is registered.
    flush_request = scandbg_next_msgid();
    scandbg_register_user_debug(flush_request, [](std::uint32_t, std::uint32_t, void *) {
        std::ranges::for_each(cal_cache, cal_cache_empty);
        return SCANERR_NONE;
    });
}
