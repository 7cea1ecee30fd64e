#include "common/scan/mechanism/scanmech_null.h"

#include "common/base/debug/assert.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scanlog.h"

namespace {

struct {
    bool is_open;
    scan_target_type target;
} scanmech_self;

bool can_scan(scan_target_type target)
{
    return target == SCAN_TARGET_CAL || target == SCAN_TARGET_SCAN;
}

// Lines never wait for a motor.
void let_lines_run_freely()
{
    scif_set_mcfg(scif_lines_free);
}

// For stops and pauses: nothing moves.
void report_ready(scan_mech &)
{
    smech_set_mech_status(SCAN_MECH_READY);
}

// Nothing asks it for a target that it can't scan: that would leave the record open, and halt the
// next page.
SCANERR page_prepare(scan_mech &, scan_target_type target)
{
    scanlog_print2("smech_null_page_prepare\n");
    DBG_ASSERT(!scanmech_self.is_open);
    scanmech_self.is_open = true;
    scanmech_self.target = target;
    if (!can_scan(target))
        return SCANERR_NOT_IMPLEMENTED;
    smech_set_mech_status(SCAN_MECH_READY);
    return SCANERR_NONE;
}

void setup(scan_mech &)
{
    scanlog_print2("smech_null_scan_setup\n");
    let_lines_run_freely();
}

void run(scan_mech &)
{
    scanlog_print2("smech_null_run\n");
    DBG_ASSERT(scanmech_self.is_open);
    DBG_ASSERT_TEXT_VALUE("0", can_scan(scanmech_self.target), scanmech_self.target);
    smech_set_mech_status(SCAN_MECH_RUNNING);
}

SCANERR page_done(scan_mech &, scanmech_page_end end)
{
    scanlog_print2("smech_null_page_done flags=%d\n", end);
    DBG_ASSERT(scanmech_self.is_open);
    if (!can_scan(scanmech_self.target))
        return SCANERR_NOT_IMPLEMENTED;
    scanmech_self = {};
    smech_set_mech_status(SCAN_MECH_READY);
    return SCANERR_NONE;
}

}  // namespace

void smech_null_init(scan_mech &mech)
{
    scanlog_print2("%s\n", __func__);
    scanmech_self = {};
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
        .start_pause = report_ready,
    };
    let_lines_run_freely();
    scanmech_register(mech);
    scanlog_print2("%s: setting mech status to ready\n", __func__);
    smech_set_mech_status(SCAN_MECH_READY);
}
