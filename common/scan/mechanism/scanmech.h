// scanmech.h: the scanner's moving parts (carriage, document feeder, motors, sensors), behind one
// table of operations.
//
// One mechanism registers its table at start: the product's, or the null mechanism, which moves
// nothing. Everybody else calls the functions below. An operation that the mechanism leaves out has
// the result that stands beside its function.
//
// A page, on the scan task's thread:
//
//     scanmech_prepare(SCAN_TARGET_SCAN)     to where the page begins
//     scanmech_setup(), scanmech_run()       called by the command queue
//     scanmech_start_pause(), scanmech_run() the same, when the rows run out
//     scanmech_done(scanmech_page_complete)  unless the prepare failed; after a cancelled one, too
//
// The mechanism reports with smech_set_mech_status() when it stands. Messages carry the report to
// the command queue, which goes on only then.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_msg.h"

enum scan_cmode : std::uint8_t;

enum scan_mech_status : std::int8_t {
    SCAN_MECH_NOT_READY = -1,
    SCAN_MECH_READY = 0,
    SCAN_MECH_RUNNING = 1,
};

// What the sensor is brought to.
enum scan_target_type : std::uint8_t {
    SCAN_TARGET_CAL = 1,          // the white strip
    SCAN_TARGET_SCAN = 2,         // a page
    SCAN_TARGET_SCAN_NOMOVE = 3,  // the caller has brought the carriage to its place
    // These two only on mechanisms that list them. On others they become SCAN_TARGET_CAL.
    SCAN_TARGET_CAL_STILL = 7,  // the strip, with the motors off
    SCAN_TARGET_CAL_ALT = 8,    // the strip, which the pass crosses from edge to edge
};

// Requests that go through the table's `ioctl`. Its buffer holds the record of the function below
// that makes the request, and `size` is the record's.
enum scan_mech_request : int {
    smech_get_flatbed_margins = 4,
    smech_set_flatbed_margins = 5,
    smech_get_feeder_margins = 6,
    smech_set_feeder_margins = 7,
    smech_get_duplex_margins = 8,
    smech_set_duplex_margins = 9,
    smech_get_target_types = 16,  // with size 0
    smech_pause_feeder = 17,      // without a buffer; size 1 pauses, 0 lets the feeder go on
};

enum scanmech_page_end : std::uint8_t { scanmech_page_complete = 0, scanmech_page_failed = 1 };

// What a mechanism can do. Any operation may be null. The functions below of the same names call
// them, and say what they are for.
struct scan_mech {
    // The pipeline has buffers for as many rows as the greater of the two. A paused scan goes on
    // when high_water_rows have room.
    std::uint16_t low_water_rows;
    std::uint16_t high_water_rows;
    scan_mech_status mech_status;  // written by smech_set_mech_status() alone

    void (*setup)(scan_mech &);
    SCANERR (*page_prepare)(scan_mech &, scan_target_type target);
    void (*run)(scan_mech &);
    SCANERR (*page_done)(scan_mech &, scanmech_page_end end);
    void (*blocking_stop)(scan_mech &);
    void (*resume)(scan_mech &);
    void (*stop)(scan_mech &);
    void (*start_pause)(scan_mech &);
    SCANERR (*selftest)(scan_mech &);
    SCANERR (*notchfind)(scan_mech &);
    SCANERR (*poll)(scan_mech &);
    SCANERR (*fault_msg)(scan_mech &, const scan_msg_t &msg);
    SCANERR (*force_failure)(scan_mech &, std::uint8_t fail_code);
    void (*get_min_line_time)(std::uint32_t line_time, std::uint32_t &result);
    bool (*is_overheated)(scan_mech &);
    SCANERR (*flip)(scan_mech &);
    SCANERR (*eject)(scan_mech &);
    SCANERR (*stage)(scan_mech &);
    SCANERR (*ioctl)(scan_mech &, int request, int size, void *buffer);
};

// --- for mechanisms

// The table stays the mechanism's own.
void scanmech_register(scan_mech &mech);

// Tells the scan task about a change. Any thread; never waits.
void smech_set_mech_status(scan_mech_status status);

enum adf_event : std::uint8_t {
    ADF_EVENT_PAPER_PRESENT = 1,  // paper in the input tray
    ADF_EVENT_PAGE_POSITION = 2,  // paper at the sensor before the scan line
    ADF_EVENT_PAPER_JAM = 3,
    ADF_EVENT_PAPER_NOPICK = 4,
    ADF_EVENT_COVER = 5,  // 1 open, 0 closed
};
// Page positions go to the scan task, which follows the sheets; the others to the scan manager.
// `data` is only logged.
void scanmech_send_adf_event(adf_event event, std::uint32_t value, void *data = nullptr);

// --- a page. For the scan task's thread.

// Moves to where the target begins, and waits until the mechanism is ready.
SCANERR scanmech_prepare(scan_target_type target);
void scanmech_setup();
void scanmech_run();
// Ends the page, and waits until the mechanism is ready. The next one may then be prepared.
SCANERR scanmech_done(scanmech_page_end end);

// The scan was cancelled: the mechanism becomes ready, and scanmech_done() stops the motor.
void scanmech_blocking_stop();
// Begins to stop for a pause. Also in an interrupt, like the next one.
void scanmech_start_pause();
// Resumes nothing: the last row is there, or the feeder's motor stops to start again, and the
// mechanism becomes ready.
void scanmech_resume();
// For a halt: stops the mechanism at once.
void scanmech_stop();

// Passes at a fixed position switch the motors off. scanmech_done() switches them on again.
void scanmech_enable_motor_motion(bool enable);

// --- others. Without the operation they return SCANERR_NONE.

// The scanner's start ends with it. An error then puts the scanner out of service.
SCANERR scanmech_selftest();
// For a debug command: looks for the black mark on the bed.
SCANERR scanmech_notchfind();
// The feeder has picked no sheet: the mechanism reports that. Outside a scan from the feeder,
// nothing happens.
SCANERR scanmech_poll();
// For whoever receives SMSG_MECH_FAULT, which the mechanism sends to itself.
SCANERR scanmech_fault_msg(const scan_msg_t &msg);
// The pipeline has found a failure that the sensors don't show. The mechanism stops, and reports
// it.
constexpr std::uint8_t scanmech_paper_jam = 1;
SCANERR scanmech_force_failure(std::uint8_t fail_code);
// The shortest time of a line, in microseconds, when `line_time` is wanted. 0: no limit.
std::uint32_t scanmech_get_min_line_time(std::uint32_t line_time);
bool scanmech_is_overheated();

// For sheets scanned on both sides: turn the sheet, put it out, and bring the next one to the
// sensor. Without the operation: SCANERR_NOT_IMPLEMENTED.
SCANERR scanmech_adf_flip();
SCANERR scanmech_adf_eject();
SCANERR scanmech_adf_stage();

// --- requests. Without the operation: SCANERR_NOT_IMPLEMENTED.

// `request` is a scan_mech_request.
SCANERR scanmech_ioctl(int request, int size, void *buffer);

// What a scan can't reach, in hundredths of an inch. Right and bottom are the far edges of the
// usable area.
struct scan_flatbed_margins {
    std::uint32_t dpi;
    scan_cmode cmode;
    std::int32_t left_margin_hinches_x;
    std::int32_t top_margin_hinches_y;
    std::int32_t right_margin_hinches_x;
    std::int32_t bottom_margin_hinches_y;
};

// From the sensor before the scan line to the sheet's edges.
struct scan_feeder_margins {
    std::uint32_t dpi;
    scan_cmode cmode;
    std::int32_t ftof;  // of the first sheet; nothing uses it
    std::int32_t tof;   // rows from the sensor's edge to the top of the sheet, at the scan's dpi
    std::int32_t bof;   // the same to its bottom
    std::int32_t left_margin_hinches;  // where the middle of each sheet passes
    std::int32_t backtof, backbof;     // `tof` and `bof` for the back of a sheet
};

// `out` gets the margins. After an error they are 0. SCANERR_NO_ENTRY: there are none for that
// resolution and colour mode.
SCANERR scanmech_get_fb_margins(std::uint32_t dpi, scan_cmode cmode, scan_flatbed_margins &out);
SCANERR scanmech_get_adf_margins(std::uint32_t dpi, scan_cmode cmode, scan_feeder_margins &out);
SCANERR scanmech_get_adf_duplex_margins(std::uint32_t dpi, scan_cmode cmode,
                                        scan_feeder_margins &out);
// Replace the margins for the record's resolution and colour mode until the next start.
SCANERR scanmech_set_fb_margins(scan_flatbed_margins &margins);
SCANERR scanmech_set_adf_margins(scan_feeder_margins &margins);
SCANERR scanmech_set_adf_duplex_margins(scan_feeder_margins &margins);

// The values of scan_target_type that the mechanism knows.
struct scan_target_list {
    std::uint32_t size;      // of this record; 0 where the caller doesn't tell
    std::uint8_t types[16];  // ends at the first 0
};
SCANERR scanmech_get_target_types(scan_target_list &out);
bool scanmech_target_list_contains(const scan_target_list &list, std::uint8_t type);

// Holds the feeder between two sheets, and lets it go on. SCANERR_INVALID_PARAM without a feeder,
// SCANERR_NOT_PERMITTED while nothing is scanned.
SCANERR scanmech_adf_pause();
SCANERR scanmech_adf_unpause();

// For the command queue: halts while no mechanism is registered.
const scan_mech &scanmech_get();
