#include "common/scan/pipeline/pipe_feeder.h"

#include <algorithm>

#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/adf_page_gapper.h"
#include "common/scan/mechanism/adf_paper_path.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/motors/motor_config.h"
#include "common/scan/motors/smot_step.h"
#include "common/scan/pipeline/pipe_cutter.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "common/scan/support/scos.h"
#include "kits/kernel/kernel.h"

namespace {

// In 300ths of an inch, along the paper.
constexpr std::uint32_t longest_gap = 2300;
constexpr std::uint32_t longest_sheet = 5000;
// When its end is so far behind the scan line, the last sheet is out, and an open cover does no
// harm. The cover stops the paper, but is reported only when a fast scan has counted half an inch
// more.
constexpr std::uint32_t safe_way_out = 225;

constexpr std::uint32_t most_pickups = 5;
constexpr std::uint32_t pickup_ticks = 20;  // the motor stands for so long at least

// When the scan pauses between two sheets: after so many rows, or with less memory than this. A
// test may change them.
constexpr std::int32_t usual_distance_rows = 840'000;
constexpr std::int32_t usual_free_memory = 24 * 1024 * 1024;

struct {
    adf_paper_path path;
    adf_page_gapper gapper;
    std::uint32_t sheets;         // that came to the sensor
    std::uint32_t pickup_count;   // new starts of the motor for the next sheet
    std::uint32_t pickup_time;    // when the motor was stopped for one, in ticks
    bool restart_pending;         // the motor has to start again
    std::int32_t logged_in_page;  // -1: nothing yet
} feeder;

std::uint32_t to_rows(std::uint32_t at_300_dpi)
{
    return scanvar_current().hw_dpi_vert * at_300_dpi / 300;
}

// An edge is marked before its rows have come, so this may be negative.
std::int32_t rows_behind(std::uint32_t edge)
{
    return static_cast<std::int32_t>(feeder.path.row_counter - edge);
}

void log_place(std::uint32_t end_rows)
{
    const adf_paper_path &path = feeder.path;
    if (feeder.logged_in_page == path.in_page)
        return;
    feeder.logged_in_page = path.in_page;
    scanlog_print2("pipe_wait in_page=%d counter=%d tof=%d bof=%d end=%d\n", path.in_page,
                   path.row_counter, path.tof, path.bof, end_rows);
}

SCANERR fail_with_jam()
{
    scanmech_force_failure(scanmech_paper_jam);
    return SCANERR_ADF_JAM;
}

// --- a sheet that doesn't come: the motor stops, and starts again

void begin_pickup()
{
    feeder.restart_pending = true;
    scanmech_resume();  // makes the mechanism ready for a new start
    smech_stop_adf_motor();
    ++feeder.pickup_count;
    feeder.pickup_time = tx_time_get();
    scanlog_print1("adf_pickup_page_count1 =%d,row_counter=%d,bof_marker=%d\n", feeder.pickup_count,
                   feeder.path.row_counter, feeder.path.bof);
    smot_set_motor_enable(smot_feeder, false);
}

void restart_feeding()
{
    scanmech_run();
    feeder.restart_pending = false;
    feeder.path.bof = feeder.path.row_counter;
}

pipe_end try_next_sheet()
{
    if (feeder.pickup_count >= most_pickups) {
        feeder.pickup_count = 0;
        return fail_with_jam();
    }
    if (!feeder.restart_pending)
        begin_pickup();
    else if (tx_time_get() - feeder.pickup_time > pickup_ticks)
        restart_feeding();
    return {};
}

SCANERR end_document()
{
    feeder.pickup_count = 0;
    // The manager counts the size as well as each page's start: with 1, no page has begun.
    constexpr std::uint32_t with_first_page = 2;
    if (feeder.sheets == 0 && scanman_get_page_count() < with_first_page) {
        scanmech_poll();
        return SCANERR_ADF_EMPTY;
    }
    pipe_cutter_flush();
    return SCANERR_NONE;
}

pipe_end follow_gap(std::uint32_t end_rows)
{
    const std::int32_t distance = rows_behind(feeder.path.bof);
    if (distance <= static_cast<std::int32_t>(end_rows))
        return {};
    if (adf_get_paper_present())
        return try_next_sheet();
    scanlog_print2("pipe_wait end of input at (row - bofrow)=%d pipecut_lenght = %d \n", distance,
                   end_rows);
    return end_document();
}

bool is_feeder_empty()
{
    return !feeder.path.in_page && feeder.sheets != 0 && !adf_get_paper_present() &&
           rows_behind(feeder.path.bof) > static_cast<std::int32_t>(to_rows(safe_way_out));
}

// Behind the last sheet the document ends, as soon as its page is complete.
pipe_end follow_open_cover()
{
    if (scanpipe.feeder_is_empty)
        return pipe_cutter_has_markers() ? pipe_end{} : end_document();
    scanlog_print1("adf cover open !!!! stop motor and cancel!!!\n");
    return SCANERR_ADF_COVER_OPEN;
}

pipe_end follow_sheet()
{
    adf_paper_path &path = feeder.path;
    if (feeder.restart_pending) {
        feeder.pickup_count = 0;
        scanlog_print1("adfpath.in_page=%d, start adf motor move again, row_counter:%d \n",
                       path.in_page, path.row_counter);
        scos_sleep_ms(100);  // the motor rests before it starts again
        restart_feeding();
    }
    if (rows_behind(path.tof) <= static_cast<std::int32_t>(to_rows(longest_sheet)))
        return {};
    scanlog_print1("pipe_wait jam at row=%d tofrow=%d\n", path.row_counter, path.tof);
    return fail_with_jam();
}

// --- markers

// Pages for the host's scan application begin a little higher than others, and end lower. Nobody
// knows why.
bool is_for_host_application()
{
    return scanvar_current().job_type == ejob_SmJobScanApp;
}

// From the sensor's edge to the first row of the page.
std::int32_t rows_to_top()
{
    const adf_paper_path &path = feeder.path;
    const bool is_back = path.use_duplex && path.duplex_page_side == adf_back;
    std::int32_t rows = is_back ? path.margins.backtof : path.margins.tof;
    if (!is_back && is_for_host_application())
        rows -= 6;
    return rows;
}

std::int32_t rows_to_bottom()
{
    const adf_paper_path &path = feeder.path;
    if (path.use_duplex && path.duplex_page_side == adf_back)
        return path.margins.backbof;
    return path.margins.bof + (is_for_host_application() ? 30 : 0);
}

// Marks by turns a page's first row and its last. The cutter counts the rows that PIE makes of the
// sensor's.
void add_marker(std::int32_t row)
{
    const auto &[numer, denom] = feeder.path.pie_scale.y;
    pipe_cutter_add_marker(static_cast<std::int32_t>(std::int64_t{row} * numer / denom));
}

// From the sheet's top to the scan's area.
std::int32_t rows_above_area()
{
    return scanvar_current().scan_area_pixels.y;
}

void place_marker(bool in_page)
{
    adf_paper_path &path = feeder.path;
    if (in_page == path.in_page)
        return;
    path.in_page = in_page;
    if (in_page)
        ++feeder.sheets;
    const std::int32_t margin = in_page ? rows_to_top() : rows_to_bottom();
    // The buffer that is being filled counts as full.
    const auto row =
        static_cast<std::int32_t>(path.row_counter + scanpipe.pic_rows_per_buffer) + margin;
    path.tof = in_page ? static_cast<std::uint32_t>(row) : 0;
    path.bof = in_page ? 0 : static_cast<std::uint32_t>(row);
    add_marker(in_page ? row + rows_above_area() : row);
}

}  // namespace

void pipe_feeder_start()
{
    const scanvar &sv = scanvar_current();
    feeder = {.path = adf_paper_path_init(sv), .logged_in_page = -1};
    if (!sv.use_pie)
        feeder.path.pie_scale = {.x = {1, 1}, .y = {1, 1}};
    std::int32_t distance, memory;
    scands_get_or_default("pipecut_move_distance_rows", distance, usual_distance_rows);
    scands_get_or_default("required_memory_for_next_page", memory, usual_free_memory);
    // The buffers are there already. Half of the rest is for rows that the client still has.
    adf_page_gapper_init(feeder.gapper,
                         std::min(static_cast<std::uint32_t>(memory), scanmem_get_free() / 2),
                         static_cast<std::uint32_t>(distance));
    if (feeder.path.in_page) {
        ++feeder.sheets;
        add_marker(rows_above_area());
    }
}

pipe_end pipe_feeder_advance(std::uint32_t rows)
{
    adf_paper_path &path = feeder.path;
    path.row_counter += rows;
    const std::uint32_t end_rows = to_rows(longest_gap);
    log_place(end_rows);
    if (adf_get_cover_state())
        return follow_open_cover();
    scanpipe.feeder_is_empty = is_feeder_empty();
    if (pipe_end end = path.in_page ? follow_sheet() : follow_gap(end_rows))
        return end;
    adf_page_gapper_update_distance(feeder.gapper, rows);
    adf_page_gapper_test_for_pause(feeder.gapper, path);
    return {};
}

pipe_end pipe_feeder_event(const scan_msg_t &message)
{
    feeder.pickup_count = 0;
    if (!scanpipe.use_cutter)
        return {};
    if (message.param1 != ADF_EVENT_PAGE_POSITION) {
        scanlog_print2("pipe_wait ignoring adf paper event=%d value=%d\n", message.param1,
                       message.param2);
        return {};
    }
    scanlog_print2("pipe_wait adf paper event=%d value=%d value2=%d\n", message.param1,
                   message.param2, message.param3);
    adf_page_gapper_poll(feeder.gapper);
    place_marker(message.param2 != 0);
    return {};
}

bool pipe_feeder_lacks_memory()
{
    return adf_page_gapper_lacks_memory(feeder.gapper);
}

pipe_end pipe_feeder_resume()
{
    if (!feeder.gapper.resume_on_mech_ready)
        return {};
    pipe_cutter_flush();
    const SCANERR scerr = adf_page_gapper_resume(feeder.gapper, feeder.path);
    if (scerr == SCANERR_NONE)
        return {};
    if (scerr != SCANERR_ADF_EMPTY)
        return scerr;
    scanlog_print1("pipe_wait adf empty so ending scan\n");
    return SCANERR_NONE;
}
