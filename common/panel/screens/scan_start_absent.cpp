// scan_start_absent.cpp: the printer has no services yet to which the panel could scan.
#include "common/panel/screens/scan_start.h"
#include "common/system/jobs/sys_job_mgr.h"

bool panel_scan_send()
{
    return false;
}

void panel_scan_cancel()
{
    sjm_cancel_current_job();
}
