// scan_cmdq.h: the command queue turns room in buffers into lines of the sensor.
//
// The pipeline says how many rows each of its DMA channels has room for. Rows for which all of them
// have room become commands of the scan interface, two at a time; its interrupt adds the next. When
// room runs out, or the feeder shall stop between two sheets, lines and mechanism pause, and go on
// when there is room for the mechanism's `high_water_rows` and it stands ready.
//
//     scan_cmdq_setup()                          line period and mechanism
//     scan_cmdq_open(channels, expected_rows)
//     scan_cmdq_add_rows(channel, rows)          for each buffer, also while it runs
//     scan_cmdq_launch()
//     ...                                        SMSG_CMDQ_DONE when the last row is there
//     scan_cmdq_wait_for_ready()
//     scan_cmdq_close()
//
// All calls belong to the scan task's thread.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/support/scan_errors.h"

enum scan_mech_status : std::int8_t;

constexpr unsigned MAX_CMDQ_CHANNELS = 6;
// So many buffers of a channel may be added and not yet commanded. One more halts.
constexpr int scan_cmdq_most_buffers = 63;

// Has the product register its mechanism, and waits until that is ready.
void scan_cmdq_onetime_init();

void scan_cmdq_setup();
// Expecting 0 rows means no limit. SCANERR_INVALID_PARAM when the hardware still had commands: it
// drops them, and the queue stays closed.
SCANERR scan_cmdq_open(std::span<const std::uint8_t> channels, std::uint32_t expected_rows);
// Removes the limit of an open queue.
void scan_cmdq_run_forever();
// A channel has room for so many rows more. The caller keeps the scan interrupt off
// (scan_interrupt_guard). This may end a pause.
void scan_cmdq_add_rows(unsigned channel, std::uint16_t num_rows);
// Starts lines and mechanism. Without enough room the queue is paused from the start.
void scan_cmdq_launch();
void scan_cmdq_close();

// Stops lines and mechanism at once, for a cancelled scan.
void scan_cmdq_stop();

// --- pauses. The queue goes on when every cause is gone. Whichever call ends the pause first rests
// for 2 s: the client empties more buffers meanwhile, so the motor stops less often.

// A bit for each cause.
enum scan_pause_cause : std::uint8_t {
    scan_pause_no_rows = 1,
    scan_pause_page_gap = 2,
};
// Lines and mechanism stop after the rows that are commanded already. SCANERR_NOT_PERMITTED when
// the scan has ended or was cancelled.
SCANERR scan_cmdq_start_pause(scan_pause_cause cause);
// Takes the cause away. Only while the queue is paused.
void scan_cmdq_resume(scan_pause_cause cause);

// --- the mechanism's state

// Takes the status that SMSG_MECH_STATUS brings. Whoever receives that message calls it.
void scan_cmdq_mech_status_change(scan_mech_status mech_status);
// Serves the scan task's messages until the mechanism is ready. SCANERR_CANCELLED after a cancel,
// or the error that the mechanism reports.
SCANERR scan_cmdq_wait_for_ready();

// --- others

// The line period of this scan, in units of 32 pixels.
std::uint32_t scan_cmdq_get_sclkper();
// After the front end's start: clocks the sensor for 10 ms, without data.
void scan_cmdq_sensor_warmup();
// For a halt: stops lines and mechanism without waiting.
void scan_cmdq_halt();
void scan_cmdq_dump();
