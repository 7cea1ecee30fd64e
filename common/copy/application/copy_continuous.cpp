/*
 * Repeats copies on a thread of its own until a stop request comes or the time is over. The start
 * and stop calls only leave event flags, and start also the minutes; the thread waits for the
 * flags, starts a copy when no job is active and looks again after five seconds or at the next
 * request. During a series the saved number of copies is 1. copy_continuous_init() must come
 * first, as it creates the flags.
 */
#include "common/copy/application/copy_continuous.h"

#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/copy/application/copy_log.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t ticks_between_copies = 5 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t ticks_per_minute = 60 * TX_TICKS_PER_SECOND;

enum request : std::uint32_t { start_request = 1, stop_request = 2 };  // bits of `requests`

struct {
    px_thread *thread;
    tx_event_flags requests;
    std::uint32_t copy_continuous_minutes = 0;  // 0: without end
} continuous;

// Returns the requests that have come, or none when the time is over.
std::uint32_t wait_for_requests(std::uint32_t ticks)
{
    std::uint32_t requests;
    tx_status status = tx_event_flags_get(continuous.requests, start_request | stop_request,
                                          TX_OR_CLEAR, &requests, ticks);
    return status == TX_SUCCESS ? requests : 0;
}

void copy_until_stopped()
{
    std::uint32_t start = tx_time_get(), requests = 0;
    do {
        // A new start during a series restarts the clock.
        if (requests & start_request)
            start = tx_time_get();
        std::uint32_t minutes = continuous.copy_continuous_minutes;
        // The division rounds down: a limit of 2 is reached after 120 full seconds. A copy under
        // way isn't cut short.
        if (minutes != 0 && (tx_time_get() - start) / ticks_per_minute >= minutes) {
            COPY_LOG(1, " STOP TIMED CONTINUOUS SCAN\n");
            return;
        }
        if (sjm_get_active_job_count() == 0)
            copyapp_start_job();
        requests = wait_for_requests(ticks_between_copies);
    } while (!(requests & stop_request));
}

// One copy of each original; the number that the user has chosen is back afterwards.
void *copycont(void *)
{
    SysWaitForInit();
    for (;;) {
        if (!(wait_for_requests(TX_WAIT_FOREVER) & start_request))
            continue;
        const std::uint32_t copies = copyapp_nvram_get_saved_copy_conf().copies;
        copyapp_nvram_set_num_copies(1);
        copy_until_stopped();
        copyapp_nvram_set_num_copies(copies);
    }
}

}  // namespace

void copy_continuous_start(std::uint32_t minutes)
{
    continuous.copy_continuous_minutes = minutes;
    // Drops a stop that hasn't been read yet; left standing, it would end the new series early.
    tx_event_flags_set(continuous.requests, ~std::uint32_t{stop_request}, TX_AND);
    tx_event_flags_set(continuous.requests, start_request, TX_OR);
}

void copy_continuous_stop()
{
    tx_event_flags_set(continuous.requests, ~std::uint32_t{start_request}, TX_AND);
    tx_event_flags_set(continuous.requests, stop_request, TX_OR);
}

void copy_continuous_init()
{
    tx_event_flags_create(continuous.requests, "copycont");
    posix_create_thread(&continuous.thread, copycont, nullptr, "copycont");
}
