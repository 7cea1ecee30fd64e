// pipe_wait.cpp: the message loop of a running scan: every finished buffer goes on to the next
// stage, until each channel of each stage has sent its last.
#include <algorithm>
#include <iterator>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/print/manager/job_mgr.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/enhancement/piemux.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/pipeline/fw_margin.h"
#include "common/scan/pipeline/ice_filter.h"
#include "common/scan/pipeline/piehp.h"
#include "common/scan/pipeline/pipe_cutter.h"
#include "common/scan/pipeline/pipe_feeder.h"
#include "common/scan/pipeline/pipe_pages.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/pipeline/pipe_tap.h"
#include "common/scan/pipeline/pipenet.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"
#include "common/system/jobs/job_classes.h"
#include "kits/kernel/kernel.h"

namespace {

// --- where buffers go

// To the client, or to the cutter before it. The buffer then returns to the stage that made it.
void deliver(icebuf *&buffer, bool last)
{
    if (scanpipe.use_cutter) {
        pipe_cutter_add_buffer(buffer->sensor_num, buffer);
        return;
    }
    if (scanpipe.client_present)
        pipe_send_rows(0, *buffer, last);
    pipe_recycle(scanpipe.last_stage, buffer);
}

void feed_pie(icebuf *&buffer)
{
    piemux_add_ready(buffer->channel, buffer);
}

void route_pic(icebuf *&buffer, bool last)
{
    if (scanpipe.has(stage_margins_read))
        return row_stage_add_ready(fw_margin, buffer->channel, buffer);
    if (scanpipe.has(stage_pie_read))
        return feed_pie(buffer);
    if (!scanpipe.hold_pic_buffers)
        return deliver(buffer, last);
    if (scanpipe.client_present)
        pipe_send_copy(*buffer, last);
    icebuf_append(pipe_get_held_buffers(), std::exchange(buffer, nullptr));
}

void route_margins(icebuf *&buffer, bool last)
{
    if (scanpipe.has(stage_pie_read))
        feed_pie(buffer);
    else
        deliver(buffer, last);
}

void return_pie_input(icebuf *&buffer, bool)
{
    if (scanpipe.netread)
        pipenet_return(buffer);
    else
        pipe_recycle(scanpipe.has(stage_margins_write) ? stage_margins_write : stage_pic, buffer);
}

void route_filtered(icebuf *&buffer, bool last)
{
    if (scanpipe.has(stage_halftone_read))
        row_stage_add_ready(piehp, 0, buffer);
    else
        deliver(buffer, last);
}

void route_pie(icebuf *&buffer, bool last)
{
    if (!scanpipe.has(stage_filter))
        return route_filtered(buffer, last);
    ice_filter_add(buffer, last);
    while (icebuf *done = ice_filter_take(last))
        route_filtered(done, last);
}

// --- the stages

template <pipe_stage stage>
void recycle(icebuf *&buffer, bool)
{
    pipe_recycle(stage, buffer);
}

struct stage_messages {
    std::uint32_t message;
    pipe_stage stage;
    const char *done;  // printed when a channel has sent its last buffer
    pipe_tap tap;
    void (*route)(icebuf *&buffer, bool last);  // consumes the buffer
};
constexpr stage_messages stages[] = {
    {PIC_WDMA_MSG_DATA, stage_pic, "picw dma channel %d done\n", PIPETAP_PIC, route_pic},
    {SMSG_FWMARGIN_RDMA_DATA, stage_margins_read, "fwmargin read channel=%d done\n", PIPETAP_NONE,
     recycle<stage_pic>},
    {SMSG_FWMARGIN_WDMA_DATA, stage_margins_write, "fwmargin write channel=%d done\n", PIPETAP_NONE,
     route_margins},
    {SMSG_PIE_RDMA_DATA, stage_pie_read, "pier dma channel %d done\n", PIPETAP_NONE,
     return_pie_input},
    {SMSG_PIE_WDMA_DATA, stage_pie_write, "piew dma channel %d done\n", PIPETAP_PIE, route_pie},
    {SMSG_HP_RDMA_DATA, stage_halftone_read, "hpr  dma channel %d done\n", PIPETAP_NONE,
     recycle<stage_pie_write>},
    {SMSG_HP_WDMA_DATA, stage_halftone_write, "hpw  dma channel %d done\n", PIPETAP_HP, deliver},
};

const stage_messages *find_stage(std::uint32_t message)
{
    auto found = std::ranges::find(stages, message, &stage_messages::message);
    return found == std::end(stages) ? nullptr : found;
}

void start_waiting()
{
    for (const stage_messages &each : stages) {
        pipe_stage_state &state = scanpipe.stages[each.stage];
        state.waiting = static_cast<std::uint8_t>((1u << state.channels.size()) - 1);
    }
    scanpipe.waits_for_cmdq = !scanpipe.no_cmdq;
    scanpipe.last_unblocked = tx_time_get();
}

void stop_waiting()
{
    for (pipe_stage_state &state : scanpipe.stages)
        state.waiting = 0;
    scanpipe.waits_for_cmdq = false;
}

bool is_waiting()
{
    return scanpipe.waits_for_cmdq || std::ranges::any_of(scanpipe.stages, [](const auto &state) {
               return state.waiting != 0;
           });
}

void print_totals()
{
    const auto rows = [](pipe_stage stage) { return scanpipe.stages[stage].rows; };
    scanlog_print2("total rows exp:%d picw:%d pier:%d piew:%d hpr:%d hpw:%d\n",
                   scanpipe.expected_rows, rows(stage_pic), rows(stage_pie_read),
                   rows(stage_pie_write), rows(stage_halftone_read), rows(stage_halftone_write));
}

// --- messages. A result ends the scan.

// Takes a message as ice_dma_isr() sends it.
pipe_end handle_buffer(const stage_messages &from, const scan_msg_t &message)
{
    auto *buffer = static_cast<icebuf *>(message.param3);
    icebuf_sanity(buffer);
    const bool last = ice_dma_is_last(message);
    const std::uint8_t channel = buffer->channel;
    pipe_stage_state &state = scanpipe.stages[from.stage];
    scanpipe.last_unblocked = tx_time_get();
    state.rows += buffer->num_rows;
    pipe_tap_send(from.tap, *buffer);
    if (from.stage == stage_pic && scanpipe.use_cutter && channel == 0) {
        if (pipe_end end = pipe_feeder_advance(buffer->num_rows)) {
            icebuf_free(buffer);
            return end;
        }
    }
    DBG_ASSERT_TEXT_VALUE("(GET_BIT( pic_wait, icebuf->channel ))", state.waiting >> channel & 1,
                          message.msgType);
    if (last) {
        scanlog_print2(from.done, channel);
        state.waiting &= static_cast<std::uint8_t>(~(1u << channel));
    }
    from.route(buffer, last);
    DBG_ASSERT_TEXT("icebuf==NULL", !buffer);
    return {};
}

pipe_end handle_mech_status(const scan_msg_t &message)
{
    const auto status = static_cast<scan_mech_status>(message.param1);
    scanlog_print2("pipe_wait mech status change param1=%d\n", status);
    scan_cmdq_mech_status_change(status);
    return scanpipe.use_cutter && status == SCAN_MECH_READY ? pipe_feeder_resume() : pipe_end{};
}

pipe_end handle_event(const scan_msg_t &message)
{
    const auto bank = static_cast<std::uint8_t>(message.param1);
    const auto channel = static_cast<std::uint8_t>(message.param2);
    switch (message.msgType) {
    case SMSG_PIEMS_RDMA_LAUNCH:
        piemux_rdma_strip_done(bank, channel);
        return {};
    case SMSG_PIEMS_WDMA_LAUNCH:
        piemux_wdma_strip_done(bank, channel);
        return {};
    case SMSG_AFE_FAILURE:
        scanlog_print1("pipe_wait afe failure param1=0x%x\n", message.param1);
        return SCANERR_CANCELLED;
    case SMSG_CMDQ_DONE:
        scanlog_print2("scan command complete\n");
        scanpipe.waits_for_cmdq = false;
        return {};
    case SMSG_SCAN_STOPPED:
        scanlog_print1("scan paused: 0x%x 0x%x\n", message.param2, message.param3);
        return SCANERR_NOT_PERMITTED;
    case SMSG_MECH_STATUS:
        return handle_mech_status(message);
    case SMSG_MECH_FAULT: {
        const SCANERR scerr = scanmech_fault_msg(message);
        return scerr == SCANERR_NONE ? pipe_end{} : scerr;
    }
    case SMSG_ADF_EVENT:
        return pipe_feeder_event(message);
    case SMSG_MECH_IOCTL:
        scanmech_ioctl(static_cast<int>(message.param1), static_cast<int>(message.param2),
                       message.param3);
        return {};
    case SMSG_CANCEL:
        return SCANERR_CANCELLED;
    case SMSG_POLL:
        return {};
    default:
        DBG_ASSERT_TEXT_VALUE("0", false, message.msgType);
        return {};
    }
}

pipe_end handle(const scan_msg_t &message)
{
    if (scanpipe.netread && pipenet_handle(message))
        return {};
    const stage_messages *from = find_stage(message.msgType);
    return from ? handle_buffer(*from, message) : handle_event(message);
}

// Clients that keep their rows for too long give up by themselves before this.
constexpr std::uint32_t memory_patience_ticks = 150 * TX_TICKS_PER_SECOND;

// A copy waits for its own sheets to be printed, however long it takes until somebody brings paper.
bool is_blocked_by_memory()
{
    const bool lacks_memory =
        scanpipe.lacks_memory || (scanpipe.use_cutter && pipe_feeder_lacks_memory());
    return lacks_memory && !(sjm_is_copy(scanvar_current().job_type) && job_mgr_holds_pages());
}

// For channels that ran out of memory, and for a feeder that waits for memory.
pipe_end pipe_poll()
{
    if (scan_get_debug_flags() & SCAN_CONFIG_PIPEDRAIN) {
        scanlog_print2("%s allowing the pipe to drain\n", __func__);
        return {};
    }
    if (!scanpipe.hold_pic_buffers)
        pipe_refill();
    print_totals();
    if (scanpipe.use_cutter && scanmech_get().mech_status == SCAN_MECH_READY) {
        if (pipe_end end = pipe_feeder_resume())
            return end;
    }
    if (!is_blocked_by_memory())
        scanpipe.last_unblocked = tx_time_get();
    else if (tx_time_get() - scanpipe.last_unblocked > memory_patience_ticks)
        return SCANERR_OUT_OF_MEMORY;
    piemux_schedule();
    return {};
}

pipe_end handle_next_message()
{
    // The client frees its rows without a message.
    constexpr std::int32_t patience_usec = 5'000'000, retry_usec = 20'000;
    scan_msg_t message;
    if (scos_mq_recv_timeout(scantask_get_msgq(), message,
                             scanpipe.lacks_memory ? retry_usec : patience_usec) == SCANERR_NONE)
        return handle(message);
    const auto waiting = [](pipe_stage stage) { return scanpipe.stages[stage].waiting; };
    scanlog_print2("pipe_wait no messages; wait some more\n");
    scanlog_print2("scan_wait=0x%x pic_wait=0x%x pie_wait=0x%x hp_wait=0x%x\n",
                   scanpipe.waits_for_cmdq, waiting(stage_pic),
                   waiting(stage_pie_read) << 8 | waiting(stage_pie_write),
                   waiting(stage_halftone_read) << 8 | waiting(stage_halftone_write));
    return pipe_poll();
}

void stop_scan(SCANERR retcode)
{
    scanlog_print2("pipe_wait escape retcode=%d\n", retcode);
    if (!scanpipe.no_cmdq)
        scan_cmdq_stop();
    pipe_cancel();
    stop_waiting();
}

// --- after a cancel

void handle_after_cancel(const scan_msg_t &message)
{
    if (scanpipe.netread && pipenet_discard(message))
        return;
    if (find_stage(message.msgType)) {
        auto *buffer = static_cast<icebuf *>(message.param3);
        icebuf_free(buffer);
        return;
    }
    switch (message.msgType) {
    case SMSG_CMDQ_DONE:
        scanlog_print2("scan command complete\n");
        break;
    case SMSG_SCAN_STOPPED:
        scanlog_print2("scan command queue empty\n");
        break;
    case SMSG_AFE_FAILURE:
        scanlog_print1("pipe_cancel afe failure param1=0x%x\n", message.param1);
        break;
    case SMSG_MECH_STATUS:
        scan_cmdq_mech_status_change(static_cast<scan_mech_status>(message.param1));
        break;
    case SMSG_MECH_FAULT:
        scanmech_fault_msg(message);
        break;
    case SMSG_ADF_EVENT:
        scanlog_print2("pipe_cancel ignoring adf paper event=%d value=%d\n", message.param1,
                       message.param2);
        break;
    case SMSG_MECH_IOCTL:
        scanmech_ioctl(static_cast<int>(message.param1), static_cast<int>(message.param2),
                       message.param3);
        break;
    default:
        break;
    }
}

void cancel_stages()
{
    pic_interrupt_disable();
    pie_interrupt_disable();
    if (scanpipe.has(stage_pic))
        pic_wdma_cancel();
    if (scanpipe.has(stage_margins_read))
        row_stage_cancel(fw_margin);
    if (scanpipe.has(stage_pie_write)) {
        piems_rdma_cancel();
        piems_wdma_cancel();
    }
    if (scanpipe.has(stage_halftone_read))
        row_stage_cancel(piehp);
    if (scanpipe.netread)
        pipenet_stop();
}

}  // namespace

SCANERR pipe_wait()
{
    scanlog_print2("%s\n", __func__);
    start_waiting();
    if (scanpipe.use_cutter) {
        pipe_pages_start();
        pipe_feeder_start();
    } else if (scanpipe.client_present) {
        scanlib_msg_page_start(0);
    }

    SCANERR result = SCANERR_NONE;
    while (is_waiting()) {
        if (pipe_end end = handle_next_message()) {
            result = *end;
            stop_scan(result);
        }
    }
    if (result == SCANERR_NONE && scanpipe.client_present && !scanpipe.use_cutter)
        scanlib_msg_page_end(0);
    scanlog_print2("final data width=%d height=%d\n", scanpipe.final_width, scanpipe.final_height);
    print_totals();
    return result;
}

// The stages stop first, so that no more buffers come.
void pipe_cancel()
{
    scanlog_print2("%s canceling scan\n", __func__);
    cancel_stages();
    scan_msg_t message;
    while (scos_mq_recv_timeout(scantask_get_msgq(), message, 0) == SCANERR_NONE)
        handle_after_cancel(message);
}
