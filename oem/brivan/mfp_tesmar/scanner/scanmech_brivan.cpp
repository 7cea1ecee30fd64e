// The product's mechanism: a carriage under the glass, and a document feeder that moves sheets past
// the standing carriage.
//
// Every place is counted from the carriage's stop, so a page begins where it lies, whatever moved
// before. After a pause the motor goes back, comes to its speed again, and the lines go on where
// they had ended.
#include "oem/brivan/mfp_tesmar/scanner/scanmech_brivan.h"

#include <cstdint>

#include "common/base/debug/assert.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scanlog.h"
#include "oem/brivan/mfp_tesmar/scanner/bed.h"
#include "oem/brivan/mfp_tesmar/scanner/boot_check.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"
#include "oem/brivan/mfp_tesmar/scanner/smech_cmd.h"

namespace {

// The page from its preparation to its end.
struct {
    bool is_open = false;
    scan_target_type target = SCAN_TARGET_SCAN;
    bool is_first = true;  // the first page of its job
    bool from_feeder = false;
    bool has_run = false;
    bool keeps_documents = false;  // see smech_keep_documents()
    scan_travel travel{};

    bool is_stuck = false;  // the carriage hasn't left home
    bool is_paused = false;
    std::int32_t lines_ended = INT32_MIN;  // the motor's place when the last pause began
} current;

smech_copy_layout copy_layout = smech_plain;

std::int8_t get_motor()
{
    return current.from_feeder ? smot_feeder : smot_flatbed;
}

// --- where lines begin and end

std::uint8_t get_speed(const scanvar &sv)
{
    const bool is_colour = sv.cmode == SCAN_CMODE_COLOR;
    if (sv.hw_dpi_vert == 300)
        return is_colour ? smot_colour_300 : smot_grey_300;
    if (sv.hw_dpi_vert == 600)
        return is_colour ? smot_colour_600 : smot_grey_600;
    return is_colour ? smot_colour_1200 : smot_grey_1200;
}

std::int32_t get_row_steps(const scanvar &sv)
{
    return (current.from_feeder ? paper_steps_per_inch : carriage_steps_per_inch) /
           static_cast<std::int32_t>(sv.hw_dpi_vert);
}

// Pages after a job's first one follow the copy layout.
std::int32_t get_page_line(const scanvar &sv)
{
    if (current.target == SCAN_TARGET_SCAN_NOMOVE)  // only the search for the mark scans so
        return notch_scan_line;
    return bed_get_page_line(current.is_first ? smech_plain : copy_layout, sv.hw_dpi_vert);
}

scan_travel plan_travel(const scanvar &sv)
{
    const std::int8_t motor = get_motor();
    const std::uint8_t speed = get_speed(sv);
    if (current.from_feeder) {
        const std::int32_t first =
            scan_get_place(motor) + scan_get_run_up(motor, speed) + get_row_steps(sv);
        return {.motor = motor, .speed = speed, .first = first, .last = first};
    }
    if (current.target == SCAN_TARGET_CAL) {
        constexpr std::int32_t strip_lines = 60;
        const std::int32_t first = bed_get_strip_line() * steps_per_line;
        return {.motor = motor,
                .speed = speed,
                .first = first,
                .last = first + strip_lines * steps_per_line};
    }
    const scan_rectangle &area = sv.user_area_hinch;
    const std::int32_t first = get_page_line(sv) * steps_per_line + area.y * steps_per_hinch;
    return {.motor = motor,
            .speed = speed,
            .first = first,
            .last = first + area.height * steps_per_hinch};
}

// --- the operations

SCANERR prepare(const scanvar &sv)
{
    switch (current.target) {
    case SCAN_TARGET_CAL:
        // Without the mark, nobody knows where the white strip is.
        if (smech_get_flag_state() != smech_marks_found)
            return SCANERR_NONE;
        // For the passes that stand over the strip. Those that move go to its first line in run().
        return smech_brivan_move_to_position(bed_get_calibration_line() * steps_per_line, true);
    case SCAN_TARGET_SCAN:
        if (sv.doc_src == SCAN_DOC_FLATBED) {
            scanlog_print2("smech_brivan_page_prepare: FB scan\n");
            return SCANERR_NONE;
        }
        scanlog_print2("smech_brivan_page_prepare: ADF scan\n");
        if (sv.doc_src != SCAN_DOC_ADF)
            return SCANERR_INVALID_PARAM;
        current.from_feeder = true;
        smech_wait_for_piece_back();
        return smech_brivan_move_to_position(feeder_window_line * steps_per_line, true);
    case SCAN_TARGET_SCAN_NOMOVE:
        return SCANERR_NONE;
    default:
        scanlog_print1("\n\nsmech_brivan_page_prepare: INVALID SCAN TYPE\n\n\n");
        DBG_ASSERT_TEXT_VALUE("0", false, current.target);
        return SCANERR_NOT_IMPLEMENTED;
    }
}

SCANERR page_prepare(scan_mech &, scan_target_type target)
{
    scanlog_print2("smech_brivan_page_prepare\n");
    DBG_ASSERT(!current.is_open);
    current = {.is_open = true, .target = target, .is_first = scanman_get_page_count() == 0};
    const SCANERR scerr = prepare(scanvar_current());
    // After an error nobody ends the page.
    if (scerr != SCANERR_NONE)
        current = {};
    smech_set_mech_status(SCAN_MECH_READY);
    return scerr;
}

void setup(scan_mech &)
{
    scanlog_print2("smech_brivan_scan_setup\n");
    DBG_ASSERT(current.is_open);
    scif_set_mcfg(scif_lines_wait_for_motor, !current.from_feeder);
}

// Not only for faults: the scan task gives the message to take_fault_message(), which finishes a
// pause or reports a carriage that is stuck.
void send_fault_message()
{
    const SCANERR scerr = scantask_msg_send_nowait({.msgType = SMSG_MECH_FAULT});
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

void run(scan_mech &)
{
    scanlog_print2("smech_brivan_run\n");
    DBG_ASSERT(current.is_open);
    smech_set_mech_status(SCAN_MECH_RUNNING);
    const scanvar &sv = scanvar_current();
    if (current.is_paused)
        current.travel.first = current.lines_ended;
    else
        current.travel = plan_travel(sv);
    current.has_run = true;
    // The first row after a start carries no data.
    scan_travel travel = current.travel;
    travel.first -= get_row_steps(sv);
    scan_begin_travel(travel);
    current.is_paused = false;
    // Every row of a carriage that is stuck would show the feeder's window.
    current.is_stuck =
        current.target == SCAN_TARGET_SCAN && !current.from_feeder && !smech_carriage_leaves_home();
    if (current.is_stuck)
        send_fault_message();
}

// May run in an interrupt: take_fault_message() does what has to wait.
void start_pause(scan_mech &)
{
    current.lines_ended = scan_get_place(get_motor());
    current.is_paused = true;
    smot_step_begin_stop(get_motor());
    send_fault_message();
}

SCANERR take_fault_message(scan_mech &, const scan_msg_t &)
{
    scanlog_print2("smech_brivan_fault_msg\n");
    if (current.is_stuck)
        return SCANERR_HARDWARE;
    if (!current.is_paused)
        return SCANERR_NONE;
    smot_step_finish_stop(get_motor());
    smech_wait_for_stop(get_motor());
    smech_set_mech_status(SCAN_MECH_READY);
    return SCANERR_NONE;
}

// The rows are in, or the scan was cancelled: the page's end stops the motor.
void report_ready(scan_mech &)
{
    smech_set_mech_status(SCAN_MECH_READY);
}

// A scan that wasn't cancelled ends when the last sheet has come out. What the user lays into the
// tray from then on stays there.
void end_feeding(bool has_failed)
{
    smech_soft_stop(smot_feeder);
    // After a cancel in a pause, the paper doesn't go back to where the lines ended.
    current.is_paused = false;
    current.lines_ended = INT32_MIN;
    if (adf_get_error_flags() != 0) {
        scanlog_print1("#####cover open / jam  !!!!so stop the adf clear run\n");
    } else if (has_failed && current.keeps_documents) {
        if (current.has_run)
            smech_brivan_keep_tray();
    } else if (has_failed || adf_get_sensor_pip()) {
        scanlog_print1("begin to clear papers!!\n");
        if (smech_brivan_clear_adf() == SCANERR_NONE)
            adf_revise_piece_back();
    } else {
        adf_revise_piece_back();
    }
    smot_step_motor_off(smot_feeder);
}

SCANERR page_done(scan_mech &, scanmech_page_end end)
{
    scanlog_print2("smech_brivan_page_done\n");
    if (current.target == SCAN_TARGET_CAL) {
        if (current.has_run)
            smech_soft_stop(smot_flatbed);
    } else {
        scanimg_set_sensor_init_flag(true);
        scif_clock(false);
        if (current.from_feeder)
            end_feeding(end != scanmech_page_complete);
        else
            smech_soft_stop(smot_flatbed);
        // After a search for the mark, the start-up moves the carriage from where it stands.
        if (smech_get_flag_state() != smech_marks_not_found)
            smech_brivan_move_to_home();
    }
    smot_step_motor_off(smot_flatbed);
    sccplite_acyc_stop();
    scanlog_print2("mt  sccplite_acyc_stop\n");
    current = {};
    smech_set_mech_status(SCAN_MECH_READY);
    return SCANERR_NONE;
}

SCANERR selftest(scan_mech &)
{
    scanlog_print2("smech_brivan_selftest\n");
    return smech_brivan_selftest();
}

// --- failures of the feeder that the pipeline finds out about

SCANERR report_no_pick(scan_mech &)
{
    if (!current.from_feeder)
        return SCANERR_NONE;
    scanmech_send_adf_event(ADF_EVENT_PAPER_NOPICK, 1);
    scanlog_print1("smech_brivan_poll,notice to panel Adf_Paper_Load Fail\n");
    smot_step_stop_now(smot_feeder);
    return SCANERR_NONE;
}

SCANERR force_failure(scan_mech &, std::uint8_t fail_code)
{
    if (fail_code != scanmech_paper_jam)
        return SCANERR_NONE;
    adf_error_set(adf_error_jam, true);
    scanmech_send_adf_event(ADF_EVENT_PAPER_JAM, 1);
    scanlog_print1("smech_brivan_force_failure,notice to panel ADF_PAPER_JAM,fail_code=%d\n",
                   fail_code);
    smot_step_stop_now(smot_feeder);
    return SCANERR_NONE;
}

// --- requests

feeder_use get_feeder_use()
{
    const scanvar *sv = scanvar_peek();
    if (sv == nullptr || (sv->job_type != ejob_Copy && sv->job_type != ejob_ID_Copy)) {
        scanlog_print2("wl scan margin\n");
        return feeder_use::scan;
    }
    if (copy_layout != smech_two_in_one) {
        scanlog_print2("wl copy margin\n");
        return feeder_use::copy;
    }
    scanlog_print2("wl 2in1 margin\n");
    return feeder_use::two_in_one;
}

SCANERR on_flatbed_margins(SCANERR (*serve)(scan_flatbed_margins &), int size, void *buffer)
{
    if (buffer == nullptr || size != sizeof(scan_flatbed_margins))
        return SCANERR_INVALID_PARAM;
    return serve(*static_cast<scan_flatbed_margins *>(buffer));
}

SCANERR on_feeder_margins(SCANERR (*serve)(feeder_use, scan_feeder_margins &), int size,
                          void *buffer)
{
    if (buffer == nullptr || size != sizeof(scan_feeder_margins))
        return SCANERR_INVALID_PARAM;
    return serve(get_feeder_use(), *static_cast<scan_feeder_margins *>(buffer));
}

SCANERR ioctl(scan_mech &, int request, int size, void *buffer)
{
    switch (request) {
    case smech_get_flatbed_margins:
        return on_flatbed_margins(bed_get_flatbed_margins, size, buffer);
    case smech_set_flatbed_margins:
        return on_flatbed_margins(bed_set_flatbed_margins, size, buffer);
    case smech_get_feeder_margins:
        return on_feeder_margins(bed_get_feeder_margins, size, buffer);
    case smech_set_feeder_margins:
        return on_feeder_margins(bed_set_feeder_margins, size, buffer);
    default:
        return SCANERR_NOT_IMPLEMENTED;
    }
}

}  // namespace

void smech_brivan_init(scan_mech &mech)
{
    scanlog_print2("%s\n", __func__);
    current = {};
    mech = {
        .low_water_rows = 50,
        .high_water_rows = 80,
        .mech_status = SCAN_MECH_NOT_READY,
        .setup = setup,
        .page_prepare = page_prepare,
        .run = run,
        .page_done = page_done,
        .blocking_stop = report_ready,
        .resume = report_ready,
        .start_pause = start_pause,
        .selftest = selftest,
        .poll = report_no_pick,
        .fault_msg = take_fault_message,
        .force_failure = force_failure,
        .ioctl = ioctl,
    };
    carriage_init();
    feeder_init();
    smech_register_commands();
    scif_set_mcfg(scif_lines_free);
    scanmech_register(mech);
    adfsensor_init();
    smech_set_mech_status(SCAN_MECH_READY);
}

void smech_set_copy_layout(smech_copy_layout layout)
{
    copy_layout = layout;
}

void smech_keep_documents()
{
    current.keeps_documents = true;
}

void smech_stop_adf_motor()
{
    smot_step_request_motor_stop(smot_feeder);
}

bool smech_paper_retraces()
{
    return current.from_feeder &&
           (current.is_paused || scan_get_place(smot_feeder) < current.lines_ended);
}
