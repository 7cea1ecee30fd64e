/*
 * Serves the scan interface's interrupt and turns it into messages for the scan task. Each
 * interrupt is acknowledged and counted, and a completed command goes to the installed queue
 * handler, whose verdict decides what the task is told. scan_onetime_init() attaches all this with
 * the interrupt disabled; launching the command queue enables it later.
 */
#include "common/scan/mechanism/scan.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scan_msg.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr unsigned int_scan = 38;

scan_interrupt_counts counts;
scan_cmdq_handler cmdq_handler;

void tell_scan_task(scan_msg_type type)
{
    const SCANERR scerr = scantask_msg_send_nowait({.msgType = type});
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

void report_stop()
{
    ++counts.mstop;
    tell_scan_task(SMSG_SCAN_STOPPED);
}

// The verdict alone isn't enough: while the hardware still holds commands, no stop is reported.
void report_stop_if_idle()
{
    if ((scif_get_status() & SCIF_SSTAT_QEMPTY) != 0)
        report_stop();
}

void on_command_complete()
{
    ++counts.cmdc;
    switch (cmdq_handler()) {
    case cmdq_verdict::goes_on:
        break;
    case cmdq_verdict::finished:
        tell_scan_task(SMSG_CMDQ_DONE);
        break;
    case cmdq_verdict::empty:
        ++counts.cmdqe;
        report_stop_if_idle();
        break;
    case cmdq_verdict::stopped:
        scanlog_print1("[test] scan_interrupt error,retcode=%ld\n", SCANERR_NOT_PERMITTED);
        report_stop_if_idle();
        break;
    }
}

void serve_scan_interrupt(std::uint32_t)
{
    ++counts.total;
    // All decisions below use this one reading, and the same value is acknowledged, so an event
    // that comes after the read isn't acknowledged unseen.
    const std::uint32_t status = scif_get_status();
    scif_ack(status);
    if ((status & SCIF_SSTAT_QUEUE_OVERRUN) != 0) {
        ++counts.qover;
        DBG_ASSERT_TEXT_VALUE("0", false, status);
    }
    // At least one completion went uncounted, so the queue's handler is left out and the scan task
    // hears of a stop instead.
    if ((status & SCIF_SSTAT_CMD_OVERRUN) != 0) {
        ++counts.cover;
        scanlog_print1(
            "[test] scan 90 xassert error modify ,command complete overrun interrupt \n");
        report_stop();
        return;
    }
    if ((status & SCIF_SSTAT_CMD_COMPLETE) != 0)
        on_command_complete();
}

}  // namespace

SCANERR scan_onetime_init()
{
    scanlog_print2("%s", __func__);
    // cmdq_handler is null until scan_cmdq_onetime_init() installs one, so no completion may get
    // through before that.
    scan_interrupt_disable();
    irq_attach_handler(int_scan, irq_unvectored, serve_scan_interrupt, 0);
    irq_enable(int_scan);
    scanplat_init_scan_gpio();
    scan_cmdq_onetime_init();
    const int retcode = dbg_register_assert_hook(scan_cmdq_halt);
    DBG_ASSERT(retcode == 0);
    return SCANERR_NONE;
}

bool scan_interrupt_disable()
{
    return scif_irq_disable();
}

void scan_interrupt_enable()
{
    scif_irq_enable();
}

scan_cmdq_handler scan_set_cmdq_interrupt_handler(scan_cmdq_handler handler)
{
    // Keeps a completion from calling the handler during the exchange.
    const scan_interrupt_guard guard;
    return std::exchange(cmdq_handler, handler);
}

const scan_interrupt_counts &scan_interrupt_stats()
{
    return counts;
}

void scan_interrupt_stats_print()
{
    constexpr int afec = 0;  // the front end doesn't interrupt
    scanlog_print1("total=%d qover=%d cover=%d afec=%d cmdc=%d cmdqe=%d mstop=%d\n", counts.total,
                   counts.qover, counts.cover, afec, counts.cmdc, counts.cmdqe, counts.mstop);
}

void scan_interrupt_stats_clear()
{
    counts = {};
}
