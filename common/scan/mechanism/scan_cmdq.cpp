/*
 * Feeds the scan interface with line commands and keeps the books on them. The scan task sets up,
 * opens, announces rows and launches; from then on each completion interrupt retires a command and
 * queues the next, until the last expected row is complete or room runs out. A pause lets the
 * queued commands finish, then stops lines and mechanism, and ends through scan_cmdq_launch()
 * again. Both sides share one record, so the task changes it with the interrupt off or while no
 * command runs.
 */
#include "common/scan/mechanism/scan_cmdq.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/cmdq_rows.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"

namespace {

// scan_cmdq_open() leads from IDLE to READY_FOR_SCAN, and a launch to SCANNING, or to PAUSED if it
// can't start yet. A pause passes through START_PAUSE while commands still run. The last row, a
// cancel or a halt gives SCAN_STOPPED, and scan_cmdq_close() brings back the IDLE that the next
// open demands.
enum cmdq_state_t : std::uint8_t {
    CMDQ_STATE_IDLE,
    CMDQ_STATE_READY_FOR_SCAN,
    CMDQ_STATE_SCANNING,
    CMDQ_STATE_START_PAUSE,  // the rows that were commanded still come
    CMDQ_STATE_PAUSED,
    CMDQ_STATE_SCAN_STOPPED,
};

// Remembers what a completion must subtract, as the interrupt itself doesn't say which command
// ended.
struct line_command {
    std::uint32_t rows;
    bool has_data;
};

// Commands that the scan interface holds at a time: one that runs, and the next.
constexpr unsigned commands_at_a_time = 2;

// Shared with the interrupt handler. The scan task changes it with the scan interrupt off,
// or while no command runs.
struct {
    cmdq_state_t state = CMDQ_STATE_IDLE;
    // Bits of scan_pause_cause. Lines may go on only when it is 0.
    std::uint8_t pause_causes = 0;
    cmdq_rows rows;
    ring<line_command, commands_at_a_time + 1> running;
    std::uint32_t queued_rows = 0;  // commanded and not complete, with data or without
    std::uint32_t cmdqueued = 0;    // commands in this scan, for scan_cmdq_dump()
    std::uint32_t sclkper = 0;      // the line period, in units of 32 pixels
} scan_cmdq;

// A test of pauses: while lines come, the pipeline gets no new memory.
void set_drain(bool on)
{
    if ((scan_get_debug_flags() & SCAN_CONFIG_PRTEST) != 0)
        scan_set_debug_flag(SCAN_CONFIG_PIPEDRAIN, on);
}

bool mechanism_is_ready()
{
    return scanmech_get().mech_status == SCAN_MECH_READY;
}

void stop_lines()
{
    scif_set_ctrl_bits(!scif_execute);
    scif_clock(false);
}

// --- commands

std::uint32_t queue_command(bool has_data, std::uint32_t rows)
{
    // The hardware gets the command before the books do, so the scan interrupt must be off or
    // already being served: a completion in between would find no entry to retire.
    const std::uint32_t cmd = scif_queue_scmd(has_data, scan_cmdq.sclkper, rows);
    scan_cmdq.running.push({.rows = rows, .has_data = has_data});
    scan_cmdq.queued_rows += rows;
    ++scan_cmdq.cmdqueued;
    return cmd;
}

// False when no rows have room.
bool queue_next_rows()
{
    // Zero can mean too little room or no rows left to command; on_command_complete() asks
    // all_announced() to tell them apart.
    const std::uint32_t rows = scan_cmdq.rows.take_next();
    if (rows == 0)
        return false;
    queue_command(true, rows);
    return true;
}

void retire_command()
{
    DBG_ASSERT_TEXT("scan_cmdq.num_running > 0", !scan_cmdq.running.is_empty());
    const line_command done = scan_cmdq.running.pop();
    // With a line without data and a command of 16 rows queued, queued_rows is 17. Retiring the
    // first leaves 16 and no completed rows; retiring the second leaves 0 and completes 16.
    scan_cmdq.queued_rows -= done.rows;
    if (done.has_data)
        scan_cmdq.rows.complete(done.rows);
}

// --- pauses

// The mechanism begins to stop, and reports when it stands.
void complete_pause()
{
    stop_lines();
    // When the motor is held still, scanmech_start_pause() posts READY at once, and
    // scan_cmdq_mech_status_change() acts on that only in PAUSED, so the state comes first.
    scan_cmdq.state = CMDQ_STATE_PAUSED;
    scanmech_start_pause();
    set_drain(false);
}

// The commands that the hardware already holds run to their end.
SCANERR start_pause(scan_pause_cause cause)
{
    if (scan_cmdq.state == CMDQ_STATE_SCAN_STOPPED)
        return SCANERR_NOT_PERMITTED;
    // Causes add up while a pause is under way: a page gap during a lack of rows gives 1 | 2 = 3,
    // and both must go before lines start again.
    scan_cmdq.pause_causes |= cause;
    if (scan_cmdq.state == CMDQ_STATE_START_PAUSE || scan_cmdq.state == CMDQ_STATE_PAUSED)
        return SCANERR_NONE;
    DBG_ASSERT_VALUE(scan_cmdq.state == CMDQ_STATE_SCANNING, scan_cmdq.state);
    scan_cmdq.state = CMDQ_STATE_START_PAUSE;
    // With nothing in the hardware no completion will come to finish the pause, so it is finished
    // here.
    if (scan_cmdq.running.is_empty())
        complete_pause();
    return SCANERR_NONE;
}

bool ready_for_resume()
{
    const cmdq_row_counts &rows = scan_cmdq.rows.counts();
    const std::uint32_t enough = scanmech_get().high_water_rows;
    scanlog_print2("scan_cmdq_ready_for_resume pend=%d hw=%d\n", rows.pending, enough);
    // With a mark of 100 rows, 60 pending rows must wait for more. Once all rows are announced 60
    // are enough, because the end of a page may never reach the mark.
    if (rows.pending < enough && !scan_cmdq.rows.all_announced()) {
        scanlog_print2("scan_cmdq_ready_for_resume cmdq false\n");
        return false;
    }
    if (!mechanism_is_ready()) {
        scanlog_print2("scan_cmdq_ready_for_resume mech false\n");
        return false;
    }
    scanlog_print2("scan_cmdq_ready_for_resume true\n");
    return true;
}

// --- the interrupt

cmdq_verdict end_scan()
{
    // In this state start_pause() refuses, so nothing can pause a scan that has its last row. The
    // verdict makes the interrupt handler send SMSG_CMDQ_DONE.
    scan_cmdq.state = CMDQ_STATE_SCAN_STOPPED;
    set_drain(false);
    scanmech_resume();
    return cmdq_verdict::finished;
}

cmdq_verdict on_command_complete()
{
    // After an end or a stop the books no longer count, so a late completion resets the interface
    // and closes the queue instead of retiring anything.
    if (scan_cmdq.state == CMDQ_STATE_SCAN_STOPPED) {
        scanlog_print1("[test]1215 xassert error modify,scif_reset\n");
        scif_soft_reset();
        scan_cmdq_close();
        return cmdq_verdict::stopped;
    }
    retire_command();
    // Comes before the look at the state: if a pause was requested during the last command, the
    // scan ends rather than pauses.
    if (scan_cmdq.rows.all_complete())
        return end_scan();

    switch (scan_cmdq.state) {
    case CMDQ_STATE_SCANNING:
        // Having nothing to queue is a reason to pause only if more rows are still to be
        // announced. When another command still runs, this merely marks the pause, and that
        // command's completion finishes it.
        if (!queue_next_rows() && !scan_cmdq.rows.all_announced())
            start_pause(scan_pause_no_rows);
        break;
    case CMDQ_STATE_START_PAUSE:
        if (scan_cmdq.running.is_empty())
            complete_pause();
        break;
    default:
        DBG_ASSERT_TEXT_VALUE("0", false, scan_cmdq.state);
    }
    return cmdq_verdict::goes_on;
}

// --- launching

// A colour row needs the cycle that converts its three lines.
void start_front_end()
{
    if (scanvar_current().cmode == SCAN_CMODE_COLOR) {
        sccplite_acyc_run();
        scanlog_print2("[test] scan_cmdq_launch open sccplite_acyc_run\n");
    } else {
        afe_set_gray_mode();
        scanlog_print2("[test] scan_cmdq_launch not open sccplite_acyc_run,gray_scan_set\n");
    }
}

// The first line after a pause would carry the light that the sensor gathered meanwhile.
void queue_first_commands()
{
    if (scan_cmdq.queued_rows == 0) {
        const std::uint32_t cmd = queue_command(false, 1);
        scanlog_print2("scan_cmdq_launch desaturate lines queued=%d cmd=0x%08x\n",
                       scan_cmdq.queued_rows, cmd);
    }
    pic_wdma_start_all();
    // The line without data takes one of the two places, so after it one command with rows is
    // queued here. The interrupt adds the others.
    while (scan_cmdq.running.count() < commands_at_a_time) {
        if (!queue_next_rows()) {
            scanlog_print2("scan_cmdq_launch scanning small areas that use one command\n");
            return;
        }
    }
}

// --- waiting for the mechanism

// Returns an error that ends the wait.
SCANERR serve(const scan_msg_t &msg, bool &is_cancelled)
{
    switch (msg.msgType) {
    case SMSG_MECH_FAULT:
        return scanmech_fault_msg(msg);
    // A cancel is no error here: the wait goes on until the mechanism is ready, and only then
    // returns SCANERR_CANCELLED.
    case SMSG_CANCEL:
        is_cancelled = true;
        scan_cmdq_stop();
        break;
    case SMSG_ADF_EVENT:
        scanlog_print1("scan_cmdq_wait_for_ready ignore adf paper event=%d value=%d\n", msg.param1,
                       msg.param2);
        break;
    // Needs no work, because the loop in scan_cmdq_wait_for_ready() reads the status itself after
    // each message.
    case SMSG_MECH_STATUS:
    case SMSG_ADF_END_OF_PAGE:
    case SMSG_POLL:
        break;
    default:
        scanlog_print1(
            "scan_cmdq_wait_for_ready unknown message type=%#x param1=0x%x param2=0x%x param3=%p\n",
            msg.msgType, msg.param1, msg.param2, msg.param3);
    }
    return SCANERR_NONE;
}

}  // namespace

void scan_cmdq_onetime_init()
{
    scanlog_print2("%s\n", __func__);
    scan_interrupt_disable();
    // Must register the mechanism, since the wait below reads its status through scanmech_get(),
    // which asserts that there is one.
    scanplat_init_mech();
    scan_cmdq.state = CMDQ_STATE_IDLE;
    scan_set_cmdq_interrupt_handler(on_command_complete);
    const SCANERR scerr = scan_cmdq_wait_for_ready();
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

void scan_cmdq_setup()
{
    scan_cmdq.sclkper =
        scif_calc_sclkper(scanimg_get_cmode(), scanimg_get_dpi(), scanimg_get_scanx());
    scanmech_setup();
    const std::uint32_t line_time = scanimg_calc_line_time(scan_cmdq.sclkper);
    // The mechanism can only lengthen the line. If the sensor needs a period of 100 and the
    // mechanism's least time converts to 120, the result is 120; if it converts to 80, it stays
    // 100. An answer of 0 sets no limit.
    if (const std::uint32_t least = scanmech_get_min_line_time(line_time); least != 0)
        scan_cmdq.sclkper = std::max(scan_cmdq.sclkper, scanimg_calc_sclkper_from_line_time(least));
}

SCANERR scan_cmdq_open(std::span<const std::uint8_t> channels, std::uint32_t expected_rows)
{
    scanlog_print2("%s num_channels=%d expected_rows=%d\n", __func__, channels.size(),
                   expected_rows);
    DBG_ASSERT_VALUE(scan_cmdq.state == CMDQ_STATE_IDLE, scan_cmdq.state);
    // The new record clears counts, causes and commands, but the period was computed by
    // scan_cmdq_setup() before the open and has to survive.
    const std::uint32_t sclkper = scan_cmdq.sclkper;
    scan_cmdq = {.state = CMDQ_STATE_READY_FOR_SCAN, .sclkper = sclkper};
    scan_cmdq.rows.open(channels, expected_rows);
    // Commands left over in the interface would complete without an entry in this scan's books, so
    // the open fails.
    if ((scif_get_status() & SCIF_SSTAT_QEMPTY) != 0)
        return SCANERR_NONE;
    scanlog_print1("[test]655 xassert error modify,scif_reset\n");
    scif_soft_reset();
    scan_cmdq_close();
    return SCANERR_INVALID_PARAM;
}

void scan_cmdq_run_forever()
{
    scan_cmdq.rows.expect_no_end();
}

void scan_cmdq_add_rows(unsigned channel, std::uint16_t num_rows)
{
    scan_cmdq.rows.announce(channel, num_rows);
    // While lines run, announcing is enough: the next completion picks the rows up. In a pause no
    // completion comes, so the scan has to be started from here.
    if (scan_cmdq.state == CMDQ_STATE_PAUSED && ready_for_resume())
        scan_cmdq_resume(scan_pause_no_rows);
}

void scan_cmdq_launch()
{
    scanlog_print2("%s cmdq_state=%d\n", __func__, scan_cmdq.state);
    DBG_ASSERT(!scos_in_interrupt());
    // Kept now because the state is overwritten below, and only a launch out of a pause has to
    // resume the image side.
    const bool was_paused = scan_cmdq.state == CMDQ_STATE_PAUSED;
    DBG_ASSERT_VALUE(was_paused || scan_cmdq.state == CMDQ_STATE_READY_FOR_SCAN, scan_cmdq.state);
    start_front_end();

    // It stays off while the queue waits for room.
    scan_interrupt_disable();
    if (!ready_for_resume()) {
        // Not a failure: scan_cmdq_add_rows() or a READY from the mechanism launches again when
        // the missing part is there.
        scan_cmdq.state = CMDQ_STATE_PAUSED;
        return;
    }
    if (was_paused) {
        const SCANERR scerr = scanimg_scanning_resume();
        DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    }
    scan_cmdq.state = CMDQ_STATE_SCANNING;
    // Queued before the execute bit is set and with the interrupt off, so the books are complete
    // when the first completion is served.
    queue_first_commands();
    set_drain(true);
    scif_clock(true);
    // The lines wait for the motor. Those of a mechanism without one may be complete before it
    // runs, so their interrupt waits too.
    scif_set_ctrl_bits(scif_execute);
    scanmech_run();
    scan_interrupt_enable();
}

void scan_cmdq_close()
{
    scanlog_print2("%s\n", __func__);
    // Makes a second close harmless. After a real one the scan interrupt stays off until the next
    // launch.
    if (scan_cmdq.state == CMDQ_STATE_IDLE)
        return;
    scan_interrupt_disable();
    stop_lines();
    scan_cmdq.state = CMDQ_STATE_IDLE;
}

void scan_cmdq_stop()
{
    DBG_ASSERT(!scos_in_interrupt());
    scan_interrupt_disable();
    stop_lines();
    scanmech_blocking_stop();
    // A cancel can arrive with no queue open, for example while a page is prepared. IDLE has to
    // stay then, or the next scan_cmdq_open() would fail its assertion.
    if (scan_cmdq.state != CMDQ_STATE_IDLE)
        scan_cmdq.state = CMDQ_STATE_SCAN_STOPPED;
}

SCANERR scan_cmdq_start_pause(scan_pause_cause cause)
{
    // Without this a completion could finish the pause between the steps of start_pause(), which
    // would then complete it a second time.
    const scan_interrupt_guard guard;
    return start_pause(cause);
}

void scan_cmdq_resume(scan_pause_cause cause)
{
    DBG_ASSERT(!scos_in_interrupt());
    scanlog_print2("%s cause=%#x flags=%#x\n", __func__, cause, scan_cmdq.pause_causes);
    DBG_ASSERT_VALUE(scan_cmdq.state == CMDQ_STATE_PAUSED, scan_cmdq.state);
    // With causes 3, taking away the page gap (2) leaves 1 and the queue stays paused; taking away
    // the lack of rows (1) then leaves 0 and launches.
    scan_cmdq.pause_causes &= ~cause;
    if (scan_cmdq.pause_causes != 0)
        return;
    constexpr std::uint32_t rest_seconds = 2;
    // Blocks the scan task, so its messages wait too. scan_cmdq_launch() checks rows and mechanism
    // afresh afterwards.
    scos_sleep(rest_seconds);
    scan_cmdq_launch();
}

void scan_cmdq_mech_status_change(scan_mech_status mech_status)
{
    DBG_ASSERT(!scos_in_interrupt());
    scanlog_print2("%s cmdq_state=%d mech_status=%d\n", __func__, scan_cmdq.state, mech_status);
    if (scan_cmdq.state == CMDQ_STATE_IDLE)
        scanlog_print2("%s late status change mech_status=%d\n", __func__, mech_status);
    if (scan_cmdq.state != CMDQ_STATE_PAUSED || mech_status != SCAN_MECH_READY)
        return;
    // The counterpart is scanimg_scanning_resume() in scan_cmdq_launch().
    const SCANERR scerr = scanimg_scanning_pause();
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    // If rows are what is missing, scan_cmdq_add_rows() ends the pause later.
    if (!ready_for_resume())
        return;
    scanlog_print2("%s: ready for resume\n", __func__);
    scan_cmdq_resume(scan_pause_no_rows);
}

SCANERR scan_cmdq_wait_for_ready()
{
    DBG_ASSERT(!scos_in_interrupt());
    scanlog_print2("%s status=%d\n", __func__, scanmech_get().mech_status);
    constexpr std::int32_t patience_usec = 100'000;
    bool is_cancelled = false;
    for (;;) {
        scan_msg_t msg;
        // A ready mechanism doesn't end the loop at once: with a wait of 0 the messages already
        // queued are served first, so a cancel among them isn't missed. Otherwise the status is
        // looked at again after each message or 100 ms of silence.
        const std::int32_t wait = mechanism_is_ready() ? 0 : patience_usec;
        if (scos_mq_recv_timeout(scantask_get_msgq(), msg, wait) == SCANERR_NONE) {
            const SCANERR scerr = serve(msg, is_cancelled);
            if (scerr == SCANERR_NONE)
                continue;
            scanlog_print1(
                "%s mech fault scerr=%d so breaking out of wait for ready message loop\n", __func__,
                scerr);
            return scerr;
        }
        if (mechanism_is_ready())
            return is_cancelled ? SCANERR_CANCELLED : SCANERR_NONE;
        scanlog_print2("%s no messages; status=%d wait some more\n", __func__,
                       scanmech_get().mech_status);
    }
}

std::uint32_t scan_cmdq_get_sclkper()
{
    return scan_cmdq.sclkper;
}

// Runs as the assertion hook, possibly inside the interrupt, so it uses scanmech_stop():
// scanmech_blocking_stop() asserts that it isn't called there.
void scan_cmdq_halt()
{
    stop_lines();
    scanmech_stop();
    scan_cmdq.state = CMDQ_STATE_SCAN_STOPPED;
}

void scan_cmdq_dump()
{
    const cmdq_row_counts &rows = scan_cmdq.rows.counts();
    dbg_printf("scancmdq num_running=%d expected_rows=%d pending_rows=%d running_rows=%d "
               "completed_rows=%d queued_rows=%d total_data_rows=%d cmdqueued=%d totalrows=%d "
               "state=%d\n",
               scan_cmdq.running.count(), rows.expected, rows.pending, rows.running, rows.completed,
               scan_cmdq.queued_rows, rows.commanded, scan_cmdq.cmdqueued, rows.announced,
               scan_cmdq.state);
    scan_cmdq.rows.dump();
}
