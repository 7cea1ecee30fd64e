// posix.h: the kernel's POSIX layer: threads from a pool, named message queues, semaphores, mutexes
// and conditions, and the clock.
//
// Results are 0 or an error number of this layer, which is also left in the calling thread's error
// word. A deadline is a time of px_clock(), and null waits for ever. When it has passed, calls
// don't wait, and fail with PX_ETIMEDOUT if they would have to.
#pragma once

#include "kits/kernel/kernel.h"

constexpr int PX_ENOENT = 2;   // nothing has that name
constexpr int PX_EAGAIN = 11;  // no thread left in the pool, or the caller may not wait for a queue
constexpr int PX_EEXIST = 17;
constexpr int PX_EINVAL = 22;  // a bad argument, or a lock that the caller may not wait for
constexpr int PX_EMSGSIZE = 90;
constexpr int PX_ETIMEDOUT = 5555;

// Time since the start. It advances by whole kernel ticks.
struct px_time {
    std::int32_t seconds;
    std::int32_t nanoseconds;
};
px_time px_clock();
// Sleeps whole ticks, and one more, so never too short.
void px_sleep(px_time duration);

// --- threads

constexpr int px_lowest_priority = 1;
constexpr int px_highest_priority = 31;
constexpr unsigned px_most_threads = 128;

struct px_thread;
using px_entry = void *(*)(void *argument);

// Starts a thread at kernel priority 32 - `priority`. The name is not copied.
int px_thread_create(px_thread **thread, const char *name, px_entry entry, void *argument,
                     std::uint32_t stack_size, int priority);
// Waits for the thread's end, frees its place, and stores in `result`, unless that is null, what
// its entry returned. PX_EINVAL for a detached thread.
int px_thread_join(px_thread *thread, void **result);
// Gives up the right to join the thread. Its place becomes free when it ends.
int px_thread_detach(px_thread *thread);
// Null when the caller is no thread of this layer.
px_thread *px_thread_self();

// --- message queues: more urgent messages first, equal ones in order

constexpr std::uint32_t px_most_messages = 512;
constexpr std::uint32_t px_longest_message = 64;

struct px_queue;

// Makes a queue for so many messages of at most `message_size` bytes. PX_EEXIST when the name is
// taken.
int px_queue_create(px_queue **queue, const char *name, std::uint32_t messages,
                    std::uint32_t message_size);
int px_queue_open(px_queue **queue, const char *name);
// Frees the name. The queue itself stays for ever, so handles stay valid.
int px_queue_unlink(const char *name);
// Waits for room. PX_EMSGSIZE for a message that is longer than the queue's.
int px_queue_send(px_queue *queue, const void *message, std::uint32_t size, unsigned priority,
                  const px_time *deadline);
// Waits for a message. PX_EMSGSIZE when the buffer, of `size` bytes, is smaller than the queue's
// longest. `received` takes the message's own size, and may be null.
int px_queue_receive(px_queue *queue, void *buffer, std::uint32_t size, std::uint32_t *received,
                     const px_time *deadline);
// How many messages wait.
std::uint32_t px_queue_count(const px_queue *queue);

// --- semaphores

struct px_semaphore {
    tx_semaphore kernel;
};

void px_semaphore_init(px_semaphore &semaphore, std::uint32_t count);
void px_semaphore_destroy(px_semaphore &semaphore);
int px_semaphore_wait(px_semaphore &semaphore, const px_time *deadline);
int px_semaphore_post(px_semaphore &semaphore);
// Stores the semaphore of that name, which is made with `count` when there is none. If there is one
// although it must be new, it is stored all the same, and the result is PX_EEXIST.
int px_semaphore_open(px_semaphore **semaphore, const char *name, std::uint32_t count,
                      bool must_be_new);
// Frees the name. The semaphore itself stays for ever.
int px_semaphore_unlink(const char *name);

// --- mutexes, which their owner may take again, and conditions

struct px_mutex {
    tx_mutex kernel;
};

int px_mutex_init(px_mutex &mutex);
int px_mutex_destroy(px_mutex &mutex);
int px_mutex_lock(px_mutex &mutex);
int px_mutex_unlock(px_mutex &mutex);

struct px_condition {
    tx_semaphore wakes;
    std::uint32_t waiting = 0;  // threads that nobody has woken yet
};

int px_condition_init(px_condition &condition);
// Releases the mutex while it waits, and holds it again when it returns, also after a time-out.
int px_condition_wait(px_condition &condition, px_mutex &mutex, const px_time *deadline);
// Wakes one waiting thread, if there is one.
int px_condition_signal(px_condition &condition);
int px_condition_broadcast(px_condition &condition);
