#include "common/scan/support/scos.h"

#include "common/base/debug/assert.h"
#include "common/base/threads/posix_ostools.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/kernel.h"
#include "kits/kernel/mechanics.h"

namespace {

constexpr px_time long_ago{};  // a deadline for calls that don't wait

void check(const scos_sem &sem)
{
    DBG_ASSERT_TEXT_VALUE("sem->cookie==SCOS_SEM_COOKIE", sem.cookie == SCOS_SEM_COOKIE,
                          sem.cookie);
}

px_time deadline_in(std::int32_t timeout_usec)
{
    px_time deadline = px_clock();
    posix_add_usec(deadline, static_cast<std::uint32_t>(timeout_usec));
    return deadline;
}

SCANERR wait_result(int error, SCANERR when_late)
{
    DBG_ASSERT_TEXT_VALUE("wait_errno==ETIMEDOUT", error == 0 || error == PX_ETIMEDOUT, error);
    return error == 0 ? SCANERR_NONE : when_late;
}

}  // namespace

// --- semaphores

void scos_sem_init(scos_sem &sem, const char *name, std::uint32_t count)
{
    sem = {.name = name};
    constexpr bool must_be_new = true;
    int error = px_semaphore_open(&sem.posix_sem, name, count, must_be_new);
    if (error == PX_EEXIST)
        scanlog_print1("semaphore \"%s\" exists; attempt to open and clear\n", name);
    DBG_ASSERT_TEXT_VALUE("sem->posix_sem != SEM_FAILED", error == 0 || error == PX_EEXIST, error);
    sem.cookie = SCOS_SEM_COOKIE;
    if (error == PX_EEXIST)
        scanlog_print1("%s sem \"%s\" value=%d\n", __func__, name, scos_sem_getvalue(sem));
}

void scos_sem_wait(scos_sem &sem)
{
    check(sem);
    int retcode = px_semaphore_wait(*sem.posix_sem, nullptr);
    DBG_ASSERT_TEXT_VALUE("retcode==0", retcode == 0, retcode);
}

SCANERR scos_sem_trywait(scos_sem &sem)
{
    check(sem);
    return wait_result(px_semaphore_wait(*sem.posix_sem, &long_ago), SCANERR_BUSY);
}

SCANERR scos_sem_timedwait(scos_sem &sem, std::int32_t timeout_usec)
{
    check(sem);
    px_time deadline = deadline_in(timeout_usec);
    return wait_result(px_semaphore_wait(*sem.posix_sem, &deadline), SCANERR_TIMEDOUT);
}

void scos_sem_post(scos_sem &sem)
{
    check(sem);
    px_semaphore_post(*sem.posix_sem);
}

std::uint32_t scos_sem_getvalue(const scos_sem &sem)
{
    check(sem);
    return sem.posix_sem->kernel.count;
}

// --- queues

void scos_mq_init(scos_mq &queue, const char *name, std::uint32_t nummsgs)
{
    scanlog_print2("%s name=%s nummsgs=%d msgsize=%d\n", __func__, name, nummsgs,
                   sizeof(scan_msg_t));
    queue = {.name = name};
    int error = px_queue_create(&queue.mq, name, nummsgs, sizeof(scan_msg_t));
    if (error == PX_EEXIST) {
        scanlog_print1("%s queue=%s already exists so try to open\n", __func__, name);
        error = px_queue_open(&queue.mq, name);
        DBG_ASSERT_TEXT_VALUE("msgq->mq > 0", error == 0, error);
        scanlog_print1("%s queue=%s opened successfully\n", __func__, name);
    }
    if (error != 0)
        scanlog_print1("%s mq_open failed errno=%d\n", __func__, error);
    DBG_ASSERT_TEXT_VALUE("msgq->mq != (mqd_t)-1", error == 0, error);
}

SCANERR scos_mq_send(scos_mq &queue, const scan_msg_t &message, std::int32_t timeout_usec)
{
    return posix_send_message(queue.mq, &message, sizeof message, 0, timeout_usec) == 0
               ? SCANERR_NONE
               : SCANERR_QUEUE_FULL;
}

SCANERR scos_mq_send_nowait(scos_mq &queue, const scan_msg_t &message)
{
    return wait_result(px_queue_send(queue.mq, &message, sizeof message, 0, &long_ago),
                       SCANERR_QUEUE_FULL);
}

SCANERR scos_mq_recv_timeout(scos_mq &queue, scan_msg_t &message, std::int32_t timeout_usec)
{
    return posix_wait_for_message(queue.mq, &message, sizeof message, timeout_usec) == 0
               ? SCANERR_NONE
               : SCANERR_TIMEDOUT;
}

std::uint32_t scos_mq_num_msgs(const scos_mq &queue)
{
    return px_queue_count(queue.mq);
}

void scos_mq_close(scos_mq &queue)
{
    int retcode = px_queue_unlink(queue.name);
    DBG_ASSERT_TEXT_VALUE("retcode==0", retcode == 0, retcode);
    queue = {};
}

// --- pauses

void scos_sleep(std::uint32_t seconds)
{
    scos_sleep_ms(seconds * 1000);
}

void scos_sleep_ms(std::uint32_t milliseconds)
{
    mechanics_sleep(milliseconds / TX_MSEC_PER_TICK + 1);
}

void scos_sleep_us(std::uint32_t microseconds)
{
    scos_sleep_ms(microseconds / 1000);
}

bool scos_in_interrupt()
{
    return cpu_get_exec_context() == cpu_in_interrupt;
}
