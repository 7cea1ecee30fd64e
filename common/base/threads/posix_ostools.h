// posix_ostools.h: POSIX threads, message queues and mutexes with time-outs that count from now.
//
// Only a time-out is a result. On any other failure of the POSIX layer the firmware halts, so
// functions that create something always return 0. Higher priorities are more urgent, of threads
// and of messages.
#pragma once

#include <cstdint>

#include "kits/posix/posix.h"

constexpr int POSIX_THR_PRI_LOWEST = px_lowest_priority;
constexpr int POSIX_THR_PRI_HIGHEST = px_highest_priority;
constexpr int posix_middle_priority = (POSIX_THR_PRI_HIGHEST + POSIX_THR_PRI_LOWEST) / 2;

// Waits without a time-out.
constexpr std::int32_t posix_wait_forever = -1;

constexpr std::uint32_t posix_usual_stack_size = 8192;

int posix_create_thread(px_thread **thread, px_entry entry, void *argument, const char *name,
                        std::uint32_t stack_size = posix_usual_stack_size,
                        int priority = posix_middle_priority);

// Creates a new queue. An older one of that name stays valid for those who have it open.
int posix_create_message_queue(px_queue **queue, const char *name, std::uint32_t nummsgs,
                               std::uint32_t message_size);
// Return 0, or PX_ETIMEDOUT.
int posix_wait_for_message(px_queue *queue, void *buffer, std::uint32_t size,
                           std::int32_t timeout_usec);
int posix_send_message(px_queue *queue, const void *message, std::uint32_t size, unsigned priority,
                       std::int32_t timeout_usec);
std::uint32_t posix_get_message_count(const px_queue *queue);

int posix_create_mutex(px_mutex &mutex);

// Returns 0, or -PX_ETIMEDOUT. Halts for more than 4,294,967 ms, some 71 minutes.
int posix_sem_wait_ms(px_semaphore &semaphore, std::uint32_t timeout_ms);

// Sleep whole ticks, and one more.
void posix_sleep_ms(std::uint32_t ms);
void posix_sleep_us(std::uint32_t us);

// Milliseconds since the start, in steps of 10. Wraps after 49.7 days.
std::uint32_t posix_time_ms();

// Makes a deadline later.
void posix_add_usec(px_time &deadline, std::uint32_t timeout_usec);
// Stores a - b, whose nanoseconds are never negative. Returns 0 when they are equal, -1 when a
// comes first, else 1.
int posix_timespec_compare(const px_time &a, const px_time &b, px_time *difference);
