/*
 * Leads a pause between two sheets through its stages. Polls and the distance count decide on it
 * and set stop_at_next_page_gap; the test for a pause waits for a suitable row, starts the pause
 * and sets resume_on_mech_ready instead; the resume clears that when memory and the client allow
 * it. The two flags are never set together, and while either is set no new pause is decided on.
 * The client's hold lies outside the gapper's record, so it is the same for every gapper.
 */
#include "common/scan/mechanism/adf_page_gapper.h"

#include "common/base/debug/assert.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "common/scan/support/scos.h"

namespace {

// The scan may pause 5.8 inch behind a sheet's end, or when the next one has come to the sensor.
// The margin tells the scan's resolution: at 600 dpi it has 300 rows and more.
constexpr std::int32_t least_margin_600_dpi = 300;
// Both are the same length, about 5.85 inch: 3507 / 600 and 1754 / 300.
constexpr std::uint32_t gap_rows_600_dpi = 3507;
constexpr std::uint32_t gap_rows_300_dpi = 1754;

// The client wants the scan to pause, and to stay paused. Forgotten when a scan begins.
bool client_holds;

// A distance equal to the limit is still allowed; one row more is too far.
bool has_come_too_far(const adf_page_gapper &gapper)
{
    return gapper.distance_traveled_rows > gapper.max_distance_traveled_rows;
}

bool memory_is_short(const adf_page_gapper &gapper)
{
    return scanmem_get_free() < gapper.required_memory;
}

// The report needs exactly one %s, for the name. Arming twice does no harm, so a poll may log
// several reasons for the same pause.
void arm(adf_page_gapper &gapper, const char *report)
{
    scanlog_print1(report, "adf_page_gapper");
    gapper.stop_at_next_page_gap = true;
}

bool may_pause(const adf_paper_path &path)
{
    // `bof` is 0 while a sheet is at the sensor.
    const std::uint32_t gap =
        path.margins.bof >= least_margin_600_dpi ? gap_rows_600_dpi : gap_rows_300_dpi;
    // For a bottom at row 10000 and a margin of 300 or more, row 13507 is too early and row 13508
    // will do. With a margin of 299 the pause may begin from row 11755.
    return path.bof == 0 || path.row_counter > path.bof + gap;
}

// --- sheets that are scanned on both sides

SCANERR turn_to_back(adf_paper_path &path)
{
    scanlog_print2("duplex_dance flip start\n");
    const SCANERR scerr = scanmech_adf_flip();
    scanlog_print2("duplex_dance flip done scerr=%d\n", scerr);
    path.duplex_page_side = adf_back;
    return scerr;
}

SCANERR take_next_sheet(adf_paper_path &path)
{
    scanlog_print2("duplex_dance eject start\n");
    SCANERR scerr = scanmech_adf_eject();
    scanlog_print2("duplex_dance eject done scerr=%d\n", scerr);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("duplex_dance eject failed scr==%d\n", scerr);
        return scerr;
    }
    // Asked after the eject, so that the last sheet has left the path before the scan ends for
    // want of paper.
    if (!adf_get_paper_present())
        return SCANERR_ADF_EMPTY;

    scanlog_print2("duplex_dance stage start\n");
    scerr = scanmech_adf_stage();
    scanlog_print2("duplex_dance stage done scerr=%d\n", scerr);
    path.duplex_page_side = adf_front;
    // Its edge has passed the sensor while nobody listened.
    if (scerr == SCANERR_NONE && adf_get_paper_in_path())
        scanmech_send_adf_event(ADF_EVENT_PAGE_POSITION, 1);
    return scerr;
}

// Moves on by one side at each pause. Two sheets give four calls: flip, eject and stage, flip,
// then an eject that finds the tray empty and returns SCANERR_ADF_EMPTY.
SCANERR duplex_dance(adf_paper_path &path)
{
    DBG_ASSERT_TEXT_VALUE("*page_side==2",
                          path.duplex_page_side == adf_front || path.duplex_page_side == adf_back,
                          path.duplex_page_side);
    return path.duplex_page_side == adf_front ? turn_to_back(path) : take_next_sheet(path);
}

}  // namespace

void adf_page_gapper_init(adf_page_gapper &gapper, std::uint32_t required_memory,
                          std::uint32_t max_distance_rows)
{
    // Members that aren't named get their defaults, so no pause is decided on and the distance is
    // 0.
    gapper = {.max_distance_traveled_rows = max_distance_rows, .required_memory = required_memory};
    client_holds = false;
}

bool adf_page_gapper_update_distance(adf_page_gapper &gapper, std::uint32_t rows)
{
    gapper.distance_traveled_rows += rows;
    // True only for the buffer that passes the limit. With a limit of 1000 and buffers of 400
    // rows, the third returns true at 1200; later ones add their rows but return false until a
    // pause has come and gone.
    if (gapper.stop_at_next_page_gap || gapper.resume_on_mech_ready || !has_come_too_far(gapper))
        return false;
    arm(gapper, "%s will stop at page gap for rollover\n");
    return true;
}

void adf_page_gapper_poll(adf_page_gapper &gapper)
{
    if (gapper.stop_at_next_page_gap || gapper.resume_on_mech_ready)
        return;
    if (has_come_too_far(gapper)) {
        arm(gapper, "%s will stop at page gap for rollover\n");
        scanlog_print1("%s distance_traveled_rows=%d max_distance_traveled_rows=%d\n", __func__,
                       gapper.distance_traveled_rows, gapper.max_distance_traveled_rows);
    }
    if (memory_is_short(gapper)) {
        arm(gapper, "%s will stop at page gap for memory\n");
        scanlog_print1("%s free=%d required=%d\n", __func__, scanmem_get_free(),
                       gapper.required_memory);
    }
    if (scanmech_is_overheated())
        arm(gapper, "%s will stop at page gap for overheat\n");
    if (client_holds)
        arm(gapper, "%s will stop at page gap at client request\n");
}

void adf_page_gapper_test_for_pause(adf_page_gapper &gapper, const adf_paper_path &path)
{
    if (!gapper.stop_at_next_page_gap || !may_pause(path))
        return;
    DBG_ASSERT(!gapper.resume_on_mech_ready);
    // Refused when the scan is ending anyway.
    if (scan_cmdq_start_pause(scan_pause_page_gap) != SCANERR_NONE)
        return;
    // Reached only when the command queue took the pause. After a refusal the decision stands, and
    // the next buffer tries again.
    gapper.stop_at_next_page_gap = false;
    gapper.resume_on_mech_ready = true;
    gapper.distance_traveled_rows = 0;
    scanlog_print1("%s recent=%d row_counter=%d tobof=%d,rows_to_bof=%d\n", __func__, path.bof,
                   path.row_counter, path.row_counter - path.bof, path.margins.bof);
}

SCANERR adf_page_gapper_resume(adf_page_gapper &gapper, adf_paper_path &path)
{
    scanlog_print2("%s\n", __func__);
    // No error, but resume_on_mech_ready stays set, which tells the caller to come back.
    if (memory_is_short(gapper)) {
        scanlog_print1("%s free=%d require=%d\n", __func__, scanmem_get_free(),
                       gapper.required_memory);
        return SCANERR_NONE;
    }
    if (client_holds) {
        scanlog_print1("%s waiting for client to clear\n", __func__);
        return SCANERR_NONE;
    }
    // Only now: what returned above is tried again, and must not turn the sheet twice.
    if (path.use_duplex) {
        // An error leaves the pause in force: the flag stays set and the command queue isn't
        // resumed.
        if (const SCANERR scerr = duplex_dance(path); scerr != SCANERR_NONE) {
            if (scerr == SCANERR_ADF_EMPTY)
                scanlog_print1("%s no more paper; ending scan\n", __func__);
            return scerr;
        }
    }
    constexpr std::uint32_t cooling_seconds = 5;
    // Sleeps once and goes on even if the motor is still hot; the next poll then decides on
    // another pause.
    if (scanmech_is_overheated())
        scos_sleep(cooling_seconds);
    DBG_ASSERT(!gapper.stop_at_next_page_gap);
    gapper.resume_on_mech_ready = false;
    scan_cmdq_resume(scan_pause_page_gap);
    return SCANERR_NONE;
}

bool adf_page_gapper_lacks_memory(const adf_page_gapper &gapper)
{
    // Short memory during a running scan doesn't count here: the poll deals with that.
    return gapper.resume_on_mech_ready && memory_is_short(gapper);
}

void adf_page_gapper_client_hold()
{
    // Starts no pause by itself. The next poll decides on it, and a resume looks at the flag
    // again.
    client_holds = true;
}

void adf_page_gapper_client_release()
{
    // Doesn't wake a paused scan either; that goes on with the next call of the resume.
    client_holds = false;
}

bool adf_page_gapper_client_held()
{
    return client_holds;
}
