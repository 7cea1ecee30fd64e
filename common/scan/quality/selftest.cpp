// selftest.cpp: builds and changes a scanvar of each kind, for "scan test scanvars".
#include "common/base/debug/assert.h"
#include "common/scan/quality/classes.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"

namespace {

constexpr scanvar *(*constructors[])() = {
    scanplat_new_mono_copy_draft_scanvar,   scanplat_new_mono_copy_text_scanvar,
    scanplat_new_mono_copy_mixed_scanvar,   scanplat_new_mono_copy_film_scanvar,
    scanplat_new_mono_copy_picture_scanvar, scanplat_new_color_copy_draft_scanvar,
    scanplat_new_color_copy_text_scanvar,   scanplat_new_color_copy_mixed_scanvar,
    scanplat_new_color_copy_film_scanvar,   scanplat_new_color_copy_picture_scanvar,
    scanplat_new_fax_mixed_scanvar,         scanplat_new_fax_text_scanvar,
    scanplat_new_mono_scan_scanvar,         scanplat_new_color_scan_scanvar,
    scanplat_new_cal_mono_scanvar,          scanplat_new_cal_color_scanvar,
};

// A class may lack a setting, so SCANERR_NOT_IMPLEMENTED passes too. Any other error halts and
// shows its value.
void check_setter(SCANERR scerr)
{
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE || scerr == SCANERR_NOT_IMPLEMENTED, scerr);
}

// Takes over the scanvar. scanvar_delete() must null the pointer it is given, but that is this
// function's own copy: the caller's still holds the old address and must not be used again.
void check_and_delete(scanvar *sv)
{
    scanvar_sanity(sv);
    scanvar_delete(sv);
    DBG_ASSERT(sv == NULL);
}

void print_and_delete(scanvar *sv)
{
    scanvar_sanity(sv);
    scanvar_print(*sv);
    scanvar_siq_print(*sv);
    check_and_delete(sv);
}

// The PIE applies the scale, and makes 150 dpi of the sensor's 300, whichever is set first.
void check_scale(bool dpi_first)
{
    // 150 of 300 dpi is one half, and the scale halves that again, so a quarter must result in
    // both directions. A setter that overwrote the other's share would leave one half.
    constexpr scan_scale half{{1, 2}, {1, 2}}, quarter{{1, 4}, {1, 4}};
    scanvar *sv = scanplat_new_mono_scan_scanvar();
    DBG_ASSERT(sv);
    if (dpi_first)
        scanvar_set_dpi(*sv, 150);
    scanvar_set_xyscale(*sv, half);
    if (!dpi_first)
        scanvar_set_dpi(*sv, 150);
    DBG_ASSERT_TEXT("x_numer==1 && x_denom==4", scanvar_get_pie_scale(*sv) == quarter);
    check_and_delete(sv);
}

}  // namespace

SCANERR scanvar_selftest()
{
    print_and_delete(scanplat_new_mono_scan_scanvar());
    print_and_delete(scanplat_new_color_scan_scanvar());
    check_scale(true);
    check_scale(false);
    // The changes pile up on one scanvar, and its sanity is checked once, after the last. This
    // also tests whether the settings fit together, so a failure there may come from any of the
    // setters.
    for (auto make : constructors) {
        scanvar *sv = make();
        DBG_ASSERT(sv);
        check_setter(scanvar_set_gamma(*sv, 22));
        check_setter(scanvar_set_contrast(*sv, 120));
        check_setter(scanvar_set_brightness(*sv, 120));
        check_setter(scanvar_set_sharpness(*sv, 80));
        check_setter(scanvar_set_black_white_clip_all(*sv, 10, 200));
        if (sv->cmode == SCAN_CMODE_COLOR)
            check_setter(scanvar_set_rgb_tint(*sv, {10, 20, 30}));
        check_and_delete(sv);
    }
    // Reached only when no check has halted, so there is no error to pass on.
    return SCANERR_NONE;
}
