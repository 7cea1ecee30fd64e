// restart.cpp: a thread of its own restarts the printer, so that whoever asked can still answer its
// host and give its pipe back.
#include <utility>

#include "common/base/startup/shutdown.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/hwconfig.h"
#include "common/print/parsers/acl/log.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "common/system/power/pwr_mgr.h"

namespace {

// A job that waits for paper never ends by itself.
constexpr unsigned longest_wait_seconds = 60;

struct {
    tx_thread thread;
    bool is_requested = false;
} restart;

void run_restart(std::uintptr_t)
{
    pwr_active_guard awake{pwr_mgr_get_uid("restart")};
    tx_thread_sleep(TX_TICKS_PER_SECOND);  // meanwhile the answer reaches the host
    for (unsigned seconds = 1; seconds < longest_wait_seconds && sjm_get_active_job_count() > 0;
         ++seconds)
        tx_thread_sleep(TX_TICKS_PER_SECOND);
    ACL_LOG(LOG_ERR, "ACL: restarting\n");
    SysShutdown();
    hwconfig_system_reset();
    tx_thread_suspend(restart.thread);  // the chip resets in a moment
}

}  // namespace

void acl_request_restart()
{
    if (!std::exchange(restart.is_requested, true))
        threads_start(restart.thread, "ACL restart", run_restart,
                      {.stack_size = 4096, .time_slice = 0});
}
