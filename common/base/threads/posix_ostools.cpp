#include "common/base/threads/posix_ostools.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM);
constexpr std::uint32_t usec_per_second = 1'000'000;
constexpr std::uint32_t usec_per_ms = 1000;
constexpr std::int32_t nanoseconds_per_second = 1'000'000'000;
constexpr int round_robin = 1;  // the one scheduling policy

px_time deadline_in(std::uint32_t timeout_usec)
{
    px_time deadline = px_clock();
    posix_add_usec(deadline, timeout_usec);
    return deadline;
}

void posix_print_thread_attr(int priority)
{
    LOG_LINE(log_id, LOG_DEBUG, "posix: Thread attr:\n");
    LOG_LINE(log_id, LOG_DEBUG, "posix: sched_policy = %d\n", round_robin);
    LOG_LINE(log_id, LOG_DEBUG, "posix: sched pri = %d\n", priority);
    LOG_LINE(log_id, LOG_DEBUG, "posix: max pri for policy = %d\n", POSIX_THR_PRI_HIGHEST);
    LOG_LINE(log_id, LOG_DEBUG, "posix: min pri for policy = %d\n", POSIX_THR_PRI_LOWEST);
    LOG_LINE(log_id, LOG_DEBUG, "posix: max pri for RR policy (%d) = %d\n", round_robin,
             POSIX_THR_PRI_HIGHEST);
    LOG_LINE(log_id, LOG_DEBUG, "posix: min pri for RR policy (%d) = %d\n", round_robin,
             POSIX_THR_PRI_LOWEST);
}

}  // namespace

int posix_create_thread(px_thread **thread, px_entry entry, void *argument, const char *name,
                        std::uint32_t stack_size, int priority)
{
    LOG_LINE(log_id, LOG_DEBUG, "posix: %s start=%p stack=%p stack_size=%d\n",
             "posix_create_thread", entry, nullptr, stack_size);
    DBG_ASSERT(priority >= POSIX_THR_PRI_LOWEST && priority <= POSIX_THR_PRI_HIGHEST);
    posix_print_thread_attr(priority);
    int retcode = px_thread_create(thread, name, entry, argument, stack_size, priority);
    DBG_ASSERT_TEXT_VALUE("retcode==0", retcode == 0, retcode);
    return 0;
}

int posix_create_message_queue(px_queue **queue, const char *name, std::uint32_t nummsgs,
                               std::uint32_t message_size)
{
    LOG_LINE(log_id, LOG_DEBUG, "posix: %s name=%s nummsgs=%d\n", "posix_create_message_queue",
             name, nummsgs);
    px_queue_unlink(name);
    int error = px_queue_create(queue, name, nummsgs, message_size);
    DBG_ASSERT_TEXT_VALUE("msgq != (mqd_t)-1", error == 0, error);
    return 0;
}

int posix_wait_for_message(px_queue *queue, void *buffer, std::uint32_t size,
                           std::int32_t timeout_usec)
{
    bool forever = timeout_usec == posix_wait_forever;
    px_time deadline = forever ? px_time{} : deadline_in(static_cast<std::uint32_t>(timeout_usec));
    int wait_errno = px_queue_receive(queue, buffer, size, nullptr, forever ? nullptr : &deadline);
    DBG_ASSERT_TEXT_VALUE("wait_errno==ETIMEDOUT", wait_errno == 0 || wait_errno == PX_ETIMEDOUT,
                          wait_errno);
    return wait_errno;
}

int posix_send_message(px_queue *queue, const void *message, std::uint32_t size, unsigned priority,
                       std::int32_t timeout_usec)
{
    if (timeout_usec == posix_wait_forever) {
        int mqret = px_queue_send(queue, message, size, priority, nullptr);
        DBG_ASSERT_VALUE(mqret == 0, mqret);
        return 0;
    }
    px_time deadline = deadline_in(static_cast<std::uint32_t>(timeout_usec));
    int thread_errno = px_queue_send(queue, message, size, priority, &deadline);
    DBG_ASSERT_TEXT_VALUE("thread_errno==ETIMEDOUT",
                          thread_errno == 0 || thread_errno == PX_ETIMEDOUT, thread_errno);
    return thread_errno;
}

std::uint32_t posix_get_message_count(const px_queue *queue)
{
    return px_queue_count(queue);
}

int posix_create_mutex(px_mutex &mutex)
{
    int px_status = px_mutex_init(mutex);
    DBG_ASSERT_VALUE(px_status == 0, px_status);
    return 0;
}

int posix_sem_wait_ms(px_semaphore &semaphore, std::uint32_t timeout_ms)
{
    DBG_ASSERT_TEXT("timeout_ms*USEC_PER_MILLISEC >= timeout_ms",
                    timeout_ms <= UINT32_MAX / usec_per_ms);
    px_time deadline = deadline_in(timeout_ms * usec_per_ms);
    int error = -px_semaphore_wait(semaphore, &deadline);
    DBG_ASSERT_TEXT_VALUE("error == -ETIMEDOUT", error == 0 || error == -PX_ETIMEDOUT, error);
    return error;
}

void posix_sleep_ms(std::uint32_t ms)
{
    px_sleep(
        {static_cast<std::int32_t>(ms / 1000), static_cast<std::int32_t>(ms % 1000) * 1'000'000});
}

void posix_sleep_us(std::uint32_t us)
{
    px_sleep({static_cast<std::int32_t>(us / usec_per_second),
              static_cast<std::int32_t>(us % usec_per_second) * 1000});
}

std::uint32_t posix_time_ms()
{
    px_time now = px_clock();
    return static_cast<std::uint32_t>(now.seconds) * 1000 +
           static_cast<std::uint32_t>(now.nanoseconds) / 1'000'000;
}

void posix_add_usec(px_time &deadline, std::uint32_t timeout_usec)
{
    deadline.seconds += static_cast<std::int32_t>(timeout_usec / usec_per_second);
    deadline.nanoseconds += static_cast<std::int32_t>(timeout_usec % usec_per_second) * 1000;
    if (deadline.nanoseconds >= nanoseconds_per_second) {
        deadline.seconds += 1;
        deadline.nanoseconds -= nanoseconds_per_second;
    }
}

int posix_timespec_compare(const px_time &a, const px_time &b, px_time *difference)
{
    *difference = {a.seconds - b.seconds, a.nanoseconds - b.nanoseconds};
    if (difference->nanoseconds < 0) {
        difference->seconds -= 1;
        difference->nanoseconds += nanoseconds_per_second;
    }
    if (difference->seconds == 0 && difference->nanoseconds == 0)
        return 0;
    return difference->seconds < 0 ? -1 : 1;
}
