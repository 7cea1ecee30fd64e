// sensortest.cpp: runs the image sensor, the front end and the scan interface, with all the
// settings that a scan would have. Nothing moves. The lines only take their time, but for
// scantest_with_data() they deliver pixels, which PIC writes to memory.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

// run_lines() splits longer runs into several commands.
constexpr std::uint32_t most_lines = 0xFFFF;  // of one command

// What a running test answers on the scan task's queue, beside SMSG_AFE_FAILURE and a cancel.
// Nothing in this product sends these messages.
enum test_message : std::uint32_t {
    message_dump_front_end = 1,
    message_dump_interface = 2,
};

// Cleared by run_lines() before it queues a command. It is volatile because the waiting loop must
// read it anew each time.
volatile bool command_is_done;  // set by the scan interrupt

cmdq_verdict on_command_complete()
{
    command_is_done = true;
    return cmdq_verdict::goes_on;
}

// Takes the command queue's place behind the scan interrupt.
class completion_watch {
public:
    // Remembers the handler that was installed, and the destructor puts it back however the test
    // ends. Copies are forbidden, since each would put it back once more.
    completion_watch() : previous_{scan_set_cmdq_interrupt_handler(on_command_complete)} {}
    ~completion_watch() { scan_set_cmdq_interrupt_handler(previous_); }
    completion_watch(const completion_watch &) = delete;
    completion_watch &operator=(const completion_watch &) = delete;

private:
    scan_cmdq_handler previous_;
};

// Waits 1 ms at most. SCANERR_TIMEDOUT: there was no message. SCANERR_CANCELLED: the test must end.
SCANERR check_for_messages()
{
    scan_msg_t message;
    // This wait also sets the pace of run_lines(), which looks at command_is_done between two
    // calls. A timeout is therefore the normal case there and not an error.
    SCANERR scerr = scos_mq_recv_timeout(scantask_get_msgq(), message, 1000);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE || scerr == SCANERR_TIMEDOUT, scerr);
    if (scerr != SCANERR_NONE)
        return scerr;
    switch (message.msgType) {
    case message_dump_front_end:
        afe_dump();
        return SCANERR_NONE;
    case message_dump_interface:
        scif_dump();
        return SCANERR_NONE;
    // Reported like a cancel, because a failed front end must end the test in the same way.
    case SMSG_AFE_FAILURE:
        scanlog_print1("%s afe failure param1=0x%x\n", __func__, message.param1);
        return SCANERR_CANCELLED;
    case SMSG_CANCEL:
        return SCANERR_CANCELLED;
    default:
        scanlog_print2("%s ignored message %#x\n", __func__, message.msgType);
        return SCANERR_NONE;
    }
}

// Nothing moves, so the lines needn't wait for a motor.
void start_lines()
{
    scif_set_mcfg(scif_lines_free);
    scan_interrupt_enable();
    scif_set_ctrl_bits(scif_execute, scif_interrupt);
    // The clock is turned on last, when the interface and its interrupt are set up.
    scif_clock(true);
}

void stop_lines()
{
    // The interrupt goes off first, so that no completion is handled while the interface is being
    // stopped.
    scan_interrupt_disable();
    scif_set_ctrl_bits(!scif_execute);
    scif_clock(false);
    scif_soft_reset();  // drops what a cancelled test has queued
}

SCANERR run_lines(std::uint32_t num_lines, std::uint32_t sclkper)
{
    // A run of 0x7FFFFFFF lines becomes 32768 commands of 65535 lines and one of 32767. With no
    // lines, nothing is queued and the run succeeds at once.
    while (num_lines > 0) {
        std::uint32_t lines = std::min(num_lines, most_lines);
        num_lines -= lines;
        // Must come before the command is queued. The other way round, a quick completion could be
        // wiped out, and the loop would wait for an interrupt that has already come.
        command_is_done = false;
        scif_queue_scmd(!scif_with_pixels, sclkper, lines);
        while (!command_is_done) {
            if (check_for_messages() == SCANERR_CANCELLED) {
                scanlog_print1("scantest_sensor test cancelled\n");
                return SCANERR_CANCELLED;
            }
        }
    }
    return SCANERR_NONE;
}

void open_sensor(scan_cmode cmode, std::uint32_t dpi)
{
    // A "scantest_sensor" value in the scan data store replaces the default bits.
    std::int32_t bitmask = 0;
    scands_get_or_default("scantest_sensor", bitmask,
                          static_cast<std::int32_t>(scanimg_only_sensor_bit));
    scanimg_open(cmode, dpi, static_cast<std::uint32_t>(bitmask));
    SCANERR scerr = scanimg_setup();
    // A failed setup ends in the assertion and isn't passed on, so the callers go on without a
    // check.
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

// Returns SCANERR_NONE, or SCANERR_CANCELLED.
SCANERR scantest_sensor(scan_cmode cmode, std::uint32_t dpi, std::uint32_t num_lines)
{
    scanlog_print2("%s cmode=%d dpi=%d num_lines=%d\n", __func__, cmode, dpi, num_lines);
    // Declared first, so the previous handler comes back only when the function returns, after
    // stop_lines() has turned the interrupt off.
    completion_watch watch;
    open_sensor(cmode, dpi);
    std::uint32_t scanx = scanimg_get_scanx();
    std::uint32_t sclkper = scif_calc_sclkper(cmode, dpi, scanx);
    // Adds a tenth, rounded down: 1005 becomes 1105.
    sclkper += sclkper / 10;  // a little slower than a scan
    scanlog_print2("%s scanx=%d sclkper=%d pixper=%d\n", __func__, scanx, sclkper,
                   scanimg_get_pixper());

    pic_setup_for_scan();
    // PIC is set up as for a scan but throws the pixels away, so this test needs no output
    // buffers.
    pic_wdma_set_output_mode(pic_wdma_discard);
    scanimg_run();
    start_lines();
    scanlog_print2("%s waiting for num_lines=%d to complete\n", __func__, num_lines);
    SCANERR scerr = run_lines(num_lines, sclkper);

    // A cancelled run takes the same way out as a complete one, and scerr keeps the difference for
    // the caller.
    stop_lines();
    scanimg_stop();
    scanimg_close();
    // Another cancel must not end what runs next.
    while (check_for_messages() == SCANERR_CANCELLED) {
    }
    scanlog_print2("%s done\n", __func__);
    return scerr;
}

// One buffer of all lines for each colour. Widens the lines to whole units of the DMA.
pictest_run open_output(scan_cmode cmode, std::uint32_t num_lines)
{
    pic_setup_for_scan();
    std::uint32_t scanx = scanimg_get_scanx();
    // A pixel takes 2 bytes, so a width in multiples of ICE_DMA_BYTE_ALIGN / 2 pixels gives rows
    // in multiples of ICE_DMA_BYTE_ALIGN bytes. The new width goes back to the sensor's settings,
    // and so must be settled before scanimg_run().
    scanimg_align_scanx(scanx, ICE_DMA_BYTE_ALIGN / 2, true);
    scanimg_set_scanx(scanx);
    pictest_run run{.buffers_per_channel = 1,
                    .total_rows = num_lines,
                    .rows_per_buffer = num_lines,
                    .pixels_per_row = scanx,
                    .bytes_per_row = 2 * scanx};
    pictest_set_colors(cmode, run);
    SCANERR scerr = pictest_setup_dma(run);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    return run;
}

// SCANERR_TIMEDOUT: PIC hasn't written all of them.
SCANERR collect_output(const pictest_run &run)
{
    scanlog_print2("scantest_sensor_with_data waiting for PIC to finish...\n");
    // open_output() gave each channel one buffer for all its lines, so one message for each
    // channel completes the run. The time limit applies to each message anew.
    for (std::size_t left = run.channels.size(); left > 0; --left) {
        scan_msg_t message;
        if (scos_mq_recv_timeout(scantask_get_msgq(), message, scantest_wait_usec) !=
            SCANERR_NONE) {
            scanlog_print1("scantest_sensor_with_data gave up waiting for PIC\n");
            return SCANERR_TIMEDOUT;
        }
        auto *buffer = static_cast<icebuf *>(message.param3);
        // Just the start of each buffer is logged; the pixels aren't compared with anything.
        scanlog_hex_dump(buffer->data, 64);
        icebuf_free(buffer);
    }
    scanlog_print1("scantest_sensor_with_data PIC finished successfully\n");
    return SCANERR_NONE;
}

SCANERR scantest_sensor_with_data(scan_cmode cmode, std::uint32_t dpi, std::uint32_t num_lines)
{
    scanlog_print2("%s cmode=%d dpi=%d num_lines=%d\n", __func__, cmode, dpi, num_lines);
    // Here the watch only keeps completions away from the previous handler. The end of the run is
    // seen from PIC's buffers, not from command_is_done.
    completion_watch watch;
    open_sensor(cmode, dpi);
    const pictest_run run = open_output(cmode, num_lines);
    if (cmode == SCAN_CMODE_COLOR)
        sccplite_acyc_run();
    else
        afe_set_gray_mode();
    scanimg_run();
    start_lines();
    // Uses the widened line, so it has to follow open_output().
    std::uint32_t sclkper = scif_calc_sclkper(cmode, dpi, run.pixels_per_row);
    scanlog_print2("%s scanx=%d sclkper=%d\n", __func__, run.pixels_per_row, sclkper);
    // A single command, so num_lines must not exceed most_lines; the runs below use 100 at most.
    scif_queue_scmd(scif_with_pixels, sclkper, num_lines);
    SCANERR scerr = collect_output(run);

    // The lines stop before the DMA channels are disabled. Only after a failure can output still
    // be outstanding, and it is cancelled before the DMA is closed.
    stop_lines();
    scanimg_stop();
    for (std::uint8_t channel : run.channels)
        pic_wdma_channel_disable(channel);
    if (scerr != SCANERR_NONE)
        pic_wdma_cancel();
    pic_wdma_close();
    pic_reset();
    scanimg_close();
    scanlog_print2("%s done\n", __func__);
    return scerr;
}

}  // namespace

SCANERR scantest_with_data()
{
    constexpr struct {
        scan_cmode cmode;
        std::uint32_t dpi, num_lines;
    } runs[] = {{SCAN_CMODE_MONO, 300, 100},
                {SCAN_CMODE_MONO, 600, 25},
                {SCAN_CMODE_MONO, 300, 100},
                {SCAN_CMODE_COLOR, 300, 100}};
    // The first error ends the series, and the remaining runs are skipped.
    for (auto [cmode, dpi, num_lines] : runs) {
        SCANERR scerr = scantest_sensor_with_data(cmode, dpi, num_lines);
        if (scerr != SCANERR_NONE)
            return scerr;
    }
    return SCANERR_NONE;
}

SCANERR scantest_run_all_tests()
{
    constexpr struct {
        scan_cmode cmode;
        std::uint32_t dpi;
    } runs[] = {{SCAN_CMODE_MONO, 300},
                {SCAN_CMODE_COLOR, 300},
                {SCAN_CMODE_MONO, 600},
                {SCAN_CMODE_COLOR, 600}};
    scanlog_print1("%s start\n", __func__);
    for (auto [cmode, dpi] : runs) {
        // A failure of the front end arrives here as a cancel too. Either one skips the remaining
        // runs.
        if (scantest_sensor(cmode, dpi, 100) != SCANERR_NONE)
            return SCANERR_NONE;  // cancelled
    }
    scanlog_print1("%s done\n", __func__);
    return SCANERR_NONE;
}

SCANERR scantest_run_finger_test()
{
    std::int32_t dpi = 0;
    scands_get_or_default("fingertest_dpi", dpi, 300);
    // A value that isn't supported is refused before the sensor is opened, and is only logged.
    if (dpi != 300 && dpi != 600 && dpi != 1200) {
        scanlog_print1("%s bad scands dpi value %d; finger test not started\n", __func__, dpi);
        return SCANERR_NONE;
    }
    std::int32_t cmode = 0;
    scands_get_or_default("fingertest_cmode", cmode, SCAN_CMODE_MONO);
    // Cut down before the check, so that the value checked is the one that the cast below passes
    // on: 0x103 is treated as 3 and refused.
    cmode &= 0xFF;  // a scan_cmode has 8 bits
    if (cmode != SCAN_CMODE_MONO && cmode != SCAN_CMODE_COLOR) {
        scanlog_print1("%s ignoring bad scands cmode value %d; finger test not started\n", __func__,
                       cmode);
        return SCANERR_NONE;
    }
    constexpr std::uint32_t days_of_lines = 0x7FFFFFFF;
    // If all these lines ever get through, the test simply starts again. Only a cancel or a
    // failure of the front end leaves the loop.
    while (scantest_sensor(static_cast<scan_cmode>(cmode), static_cast<std::uint32_t>(dpi),
                           days_of_lines) == SCANERR_NONE) {
    }
    scanlog_print1("%s finger test canceled\n", __func__);
    return SCANERR_NONE;
}
