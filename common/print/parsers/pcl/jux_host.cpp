/*
 * Lends the interpreter its thread, heap, clock, log and input. INFread() hands it a report's
 * bytes; when it has none to give, it waits briefly and lets page_output_queue.cpp end the job
 * once no page has come since the last empty read. A semaphore, put when a report arrives, cuts
 * these waits short. Console output gathers in one line buffer until it is logged. The thread of
 * pcl_relay.cpp sets and clears the cancel flag.
 */
#include "common/print/parsers/pcl/jux_host.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/debug/memlog.h"
#include "common/base/format/format.h"
#include "common/base/memory/memory.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/threads/threads.h"
#include "common/devices/timer/timer.h"
#include "common/pages/job/print_job_api.h"
#include "common/print/parsers/pcl/page_output_queue.h"
#include "common/print/print_log.h"
#include "common/print/reports/collector.h"

namespace {

constexpr std::uint32_t heap_size = 8 * MiB;
constexpr std::uint32_t heap_alignment = 64;
constexpr std::uint32_t no_job_ticks = 20;

struct {
    tx_thread thread;
    tx_semaphore report_has_come;
    void (*run)() = nullptr;
    bool cancelled = false;
    bool is_finishing = false;  // a report has been read to its end, but pages may still come
    char line[128];             // collects the interpreter's console output
    int line_length = 0;
} jux;

void show_line()
{
    if (jux.line_length == 0)
        return;
    logger_memlog_printf("%.*s", jux.line_length, jux.line);
    LOG_LINE(print_log_id, LOG_NOTICE, "%.*s", jux.line_length, jux.line);
    jux.line_length = 0;
}

void add_to_line(char ch)
{
    // A full buffer is logged like a finished line, which keeps the index in range: 300 characters
    // without a line end give two lines of 128, and 44 stay for later.
    jux.line[jux.line_length++] = ch;
    if (ch == '\n' || jux.line_length == std::ssize(jux.line))
        show_line();
}

// The interpreter polls for data, with pauses of up to three seconds. A report that comes ends the
// pause, and while one waits a pause lasts a tick at most.
void wait_for_report(std::uint32_t ticks)
{
    tx_semaphore_get(jux.report_has_come, ipage_is_ready() ? std::min(ticks, 1u) : ticks);
}

void run_interpreter(std::uintptr_t)
{
    jux.run();
    LOG_LINE(print_log_id, LOG_ERR, "JuxIF - Jux returns\n");
}

}  // namespace

void jux_start(void (*run)())
{
    // The thread reads this pointer and the listener puts the semaphore, so both must be ready
    // before thread and listener are.
    jux.run = run;
    tx_semaphore_create(jux.report_has_come, "JuxPar", 0);
    ipage_set_ready_listener([] { tx_semaphore_put(jux.report_has_come); });
    tx_status status = threads_start(jux.thread, "JuxPar", run_interpreter,
                                     {.stack_size = 128 * KiB, .time_slice = 0});
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}

void jux_stop(std::int32_t code)
{
    show_line();
    LOG_LINE(print_log_id, LOG_ERR, "JuxIF - Jux ends with %d\n", code);
    // Suspends again should anything resume the thread, as this function must not return.
    for (;;)
        tx_thread_suspend(jux.thread);
}

std::int32_t INFread(void *buffer, std::int32_t maximum)
{
    // The next report waits until this one is over, so that their pages don't share a job.
    if (ipage_is_ready() && !jux.is_finishing) {
        std::int32_t count = ipage_read_page_data(buffer, maximum);
        // Nothing left means that the report is read to its end. From now on reads return 0, even
        // if another report waits, until the job has ended.
        jux.is_finishing = !ipage_is_ready();
        return count;
    }
    wait_for_report(no_job_ticks);
    // The order matters: the first call must run on each empty read, as it also clears the mark
    // that a finished page leaves. So one empty read clears the mark, and the next can end the
    // job.
    if (jux_end_job_if_idle() && jux.is_finishing) {
        jux.is_finishing = false;
        if (!ipage_is_ready())
            ipage_taken_up();  // in case it produced no page
    }
    return 0;
}

void INFgetJuxheap(void **base, std::size_t *size)
{
    LOG_LINE(print_log_id, LOG_NOTICE, "INFgetJuxheap\n");
    mlimiter_t *limiter = print_mlimiter();
    mlimiter_start(limiter);
    *base = mem_malloc_limited(limiter, heap_size, heap_alignment, __FILE__, __LINE__);
    *size = heap_size;
    if (!*base)
        LOG_LINE(print_log_id, LOG_ERR, "Jux heap size (%d) FAIL!!\n", heap_size);
    DBG_ASSERT_TEXT("juxheap", *base != nullptr);
}

void INFprint(const char *format, std::va_list arguments)
{
    cmd_vformat([](std::uint8_t ch, void *) { add_to_line(static_cast<char>(ch)); }, nullptr,
                format, arguments);
}

std::uint32_t JuxioMsecTime()
{
    // Wraps after 49.7 days at the latest.
    return static_cast<std::uint32_t>(timer_get_usec_since_start() / 1000);
}

void JuxioSleep(std::uint32_t ticks)
{
    wait_for_report(ticks);
}

void JuxioWriteData(const char *text, std::int32_t length)
{
    // Bypasses the line buffer, so this text can overtake an unfinished line of INFprint().
    LOG_LINE(print_log_id, LOG_NOTICE, "%.*s", length, text);
}

void JuxioInit(std::int32_t, std::int32_t)
{
    LOG_LINE(print_log_id, LOG_NOTICE, "JuxioInit\n");
}

// Doesn't close the print job: the last counted page or an idle INFread() does that.
std::int32_t EndOfJob()
{
    LOG_LINE(print_log_id, LOG_NOTICE, "EndOfJob\n");
    ipage_taken_up();  // in case it produced no page
    return 0;
}

void InfSetCancelFlag()
{
    LOG_LINE(print_log_id, LOG_NOTICE, "InfSetCancelFlag called\n");
    jux.cancelled = true;
}

std::int32_t InfGetCancelFlag()
{
    if (jux.cancelled)
        LOG_LINE(print_log_id, LOG_NOTICE, "InfGetCancelFlag called, return juxinfcancel on\n");
    return jux.cancelled;
}

void InfClearCancelFlag()
{
    LOG_LINE(print_log_id, LOG_NOTICE, "InfClearCancelFlag called\n");
    jux.cancelled = false;
}
