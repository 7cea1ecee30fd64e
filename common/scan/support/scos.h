// scos.h: the scanner's semaphores, message queues and pauses. Time-outs are in microseconds, and
// the kernel's tick of 10 ms rounds them up.
//
// Results are 0 or a SCANERR that the function names. Every other refusal of the kernel halts.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_msg.h"
#include "kits/posix/posix.h"

constexpr std::int32_t scos_wait_forever = -1;  // a time-out of the queues, not of semaphores

// --- counting semaphores by name

constexpr std::uint32_t SCOS_SEM_COOKIE = 0xF2EEFFEE;

struct scos_sem {
    std::uint32_t cookie = 0;  // SCOS_SEM_COOKIE after scos_sem_init(); the others halt without it
    px_semaphore *posix_sem = nullptr;
    const char *name = nullptr;
};

// A semaphore that exists already keeps its count. The name is not copied.
void scos_sem_init(scos_sem &sem, const char *name, std::uint32_t count);
void scos_sem_wait(scos_sem &sem);
SCANERR scos_sem_trywait(scos_sem &sem);                               // or SCANERR_BUSY
SCANERR scos_sem_timedwait(scos_sem &sem, std::int32_t timeout_usec);  // or SCANERR_TIMEDOUT
void scos_sem_post(scos_sem &sem);
std::uint32_t scos_sem_getvalue(const scos_sem &sem);

// --- queues of scan messages, by name

struct scos_mq {
    px_queue *mq = nullptr;
    const char *name = nullptr;
};

// `nummsgs` is the most messages that wait. A queue that exists already is taken over as it is.
void scos_mq_init(scos_mq &queue, const char *name, std::uint32_t nummsgs);
// Both return SCANERR_QUEUE_FULL when there was no room in time. Interrupt handlers use the second.
SCANERR scos_mq_send(scos_mq &queue, const scan_msg_t &message, std::int32_t timeout_usec);
SCANERR scos_mq_send_nowait(scos_mq &queue, const scan_msg_t &message);
// Returns SCANERR_TIMEDOUT when no message came; a time-out of 0 only looks.
SCANERR scos_mq_recv_timeout(scos_mq &queue, scan_msg_t &message, std::int32_t timeout_usec);
std::uint32_t scos_mq_num_msgs(const scos_mq &queue);
// The next scos_mq_init() with this name makes a new queue.
void scos_mq_close(scos_mq &queue);

// --- pauses for what motors and levers do (kits/kernel/mechanics.h): whole ticks and one more

void scos_sleep(std::uint32_t seconds);
void scos_sleep_ms(std::uint32_t milliseconds);
void scos_sleep_us(std::uint32_t microseconds);

// Whether the caller may not wait: in an interrupt handler, or with interrupts masked.
bool scos_in_interrupt();
