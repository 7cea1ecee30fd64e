/*
 * Scans the bed without calibration, cuts the surroundings of the mark out of the passing rows and
 * searches them for its edges. take_picture() points `current` at a window and runs the scan,
 * whose callback fills it. Only then does smech_notch_find() look for the edges and turn them into
 * places in the whole scan. As `current` is shared with the callback and set only during the scan,
 * just one search can run at a time.
 */
#include "oem/brivan/mfp_tesmar/scanner/notch_find.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"
#include "oem/brivan/mfp_tesmar/scanner/notch_edges.h"

namespace {

// Where the picture that is searched for the mark begins in the scan.
constexpr unsigned first_row = 525;
constexpr unsigned first_pixel = 1896;

// Takes the rows of the scan, and keeps those around the mark.
struct window {
    // Zero until the scan reports its size; take() drops rows that come before that.
    unsigned bytes_per_row = 0;
    // Counts on from call to call, as the rows may come in several portions.
    unsigned rows_seen = 0;
    std::array<std::uint8_t, notch_rows * notch_columns> image{};

    void take(const std::uint8_t *rows, unsigned count)
    {
        // rows_seen is stepped in the loop's head, so skipped rows count as well.
        for (unsigned i = 0; i < count; ++i, ++rows_seen) {
            // Rows 525 to 794 are kept, as rows 0 to 269 of the picture.
            if (rows_seen < first_row || rows_seen >= first_row + notch_rows)
                continue;
            // A shorter row would be read beyond its end. It leaves its place in the picture
            // black.
            if (bytes_per_row < first_pixel + notch_columns)
                continue;
            std::copy_n(rows + i * bytes_per_row + first_pixel, notch_columns,
                        image.begin() + (rows_seen - first_row) * notch_columns);
        }
    }
};

// Where the scan callback of the running search puts the rows.
window *current;

void take_rows(const scan_rows &rows)
{
    current->take(rows.data, rows.rows);
    // The rows belong to this callback, which must free them even when none was kept.
    mem_free(rows.data);
}

SCANERR smech_notch_find_msg_callback(const scan_msg_t &msg)
{
    switch (msg.msgType) {
    case SMSG_SCAN_SIZE:
        current->bytes_per_row = scan_page_size_of(msg).bytes_per_row();
        break;
    case SMSG_PLANE_DATA:
        DBG_ASSERT_TEXT("msg->param3 != 0", msg.param3 != nullptr);
        take_rows(scan_rows_of(msg));
        break;
    default:
        break;
    }
    // No message stops the scan from here, whatever its type.
    return SCANERR_NONE;
}

void set_up_scan(scanvar &sv)
{
    scanvar_set_use_pie(sv, false);
    scanvar_set_gamma(sv, 20);  // only leaves its log line: calibration has no tone tables
    // In hundredths of an inch: 150 make 900 rows at 600 dpi, enough for the last row needed, 794.
    scanvar_set_area(sv, {.x = 0, .y = 0, .width = 830, .height = 150});
    scanvar_set_dpi(sv, 600);
    // take() counts pixels as bytes, which holds only at 8 bits per pixel.
    scanvar_set_pic_bpp(sv, 8);
    scanvar_set_callback(sv, smech_notch_find_msg_callback);
}

// Nothing is calibrated yet: fixed light and gain.
void set_up_sensor()
{
    constexpr scanimg_percents full = {100, 100, 100};
    scanimg_set_analog_gain(scanimg_only_sensor, {600, 600, 600});
    scanimg_set_led_duty(scanimg_only_sensor, full);
    scanimg_set_exposure(scanimg_only_sensor, full);
    constexpr scan_triple<bool> only_green = {false, true, false};
    scanimg_set_led_enable(scanimg_only_sensor, only_green);
}

SCANERR scan_bed()
{
    scanlog_print2("smech_notch_find: Uncalibrated notch find\n");
    SCANERR scerr = scanlib2_setup();
    if (scerr != SCANERR_NONE) {
        scanlog_print1("smech_notch_find: scanlib setup failed with scerr=%d\n", scerr);
        return scerr;
    }
    set_up_sensor();
    scerr = scanlib2_run(PIPE_FLAG_NONE);
    if (scerr != SCANERR_NONE)
        scanlog_print1("smech_notch_find: scanlib run failed with scerr=%d\n", scerr);
    // Needed after a failed run, too; only a failed setup returns without it.
    scanlib2_done();
    return scerr;
}

// The scan's settings must be on top of the scan task's stack.
SCANERR run_pass()
{
    scanmech_enable_motor_motion(true);
    // Despite the target's name the carriage travels during the scan: the mechanism's run() starts
    // it at notch_scan_line.
    SCANERR scerr = scanmech_prepare(SCAN_TARGET_SCAN_NOMOVE);
    if (scerr == SCANERR_NONE)
        scerr = scan_bed();
    else
        scanlog_print1("smech_notch_find: smech prepare failed with scerr=%d\n", scerr);
    // The carriage isn't moved beforehand, so only a cancel can fail the prepare; the page ends
    // then, too.
    scanmech_done(scerr == SCANERR_NONE ? scanmech_page_complete : scanmech_page_failed);
    return scerr;
}

SCANERR take_picture(window &picture)
{
    scanvar *sv = scanplat_new_cal_mono_scanvar();
    // Nothing has been pushed or set yet, so there is nothing to undo.
    if (sv == nullptr)
        return SCANERR_OUT_OF_MEMORY;
    current = &picture;
    scanvar_push(sv);
    set_up_scan(*sv);
    const SCANERR scerr = run_pass();
    // Off the stack first, then deleted, so the stack never holds settings that are gone. A failed
    // pass comes through here as well.
    scanvar_pop();
    scanvar_delete(sv);
    current = nullptr;
    return scerr;
}

}  // namespace

SCANERR smech_notch_find(notch_place &place)
{
    // The picture alone takes 270 * 256 = 69120 bytes, so it lives on the heap and not on the
    // task's stack.
    const auto picture = std::make_unique<window>();
    if (const SCANERR scerr = take_picture(*picture); scerr != SCANERR_NONE)
        return scerr;
    // The step search goes first; the level search, which also finds blurred edges, is asked only
    // when an edge is missing.
    std::optional<notch_edges> edges = smech_notch_edges_by_step(picture->image);
    if (!edges)
        edges = smech_notch_edges_by_level(picture->image);
    if (!edges)
        return SCANERR_NO_ENTRY;
    // From the window back to the scan: edges at 75 and 110 give row 600 and pixel 2006. On an
    // error `place` stays as it was.
    place = {.upper = first_row + edges->upper, .right = first_pixel + edges->right};
    return SCANERR_NONE;
}
