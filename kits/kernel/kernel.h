// kernel.h: the real-time kernel: threads, what they wait for, and the timers.
//
// One thread runs at a time: always the most urgent one that is ready. Priorities go from 0, the
// most urgent, to 31. Times are in ticks of 10 ms. A call that makes a more urgent thread ready
// returns only after that one has blocked.
//
// The objects belong to the caller and stay where they are while they exist. Their members may be
// read (the debug commands do), and are changed by the kernel alone. Every call returns a status, 0
// when all went well. From an interrupt handler only calls that can't wait are allowed.
#pragma once

#include <cstdint>

using tx_status = unsigned;

constexpr tx_status TX_SUCCESS = 0;
constexpr tx_status TX_DELETED = 1;          // the object was deleted while the thread waited
constexpr tx_status TX_WAIT_ERROR = 4;       // may not wait here: an interrupt, or the timer thread
constexpr tx_status TX_SIZE_ERROR = 5;       // messages of 1 to 16 words, and room for one at least
constexpr tx_status TX_NO_EVENTS = 7;        // the flags weren't set in time
constexpr tx_status TX_OBJECT_ERROR = 9;     // no such object, or created already
constexpr tx_status TX_QUEUE_EMPTY = 10;     // no message came in time
constexpr tx_status TX_QUEUE_FULL = 11;      // no room came in time
constexpr tx_status TX_NO_INSTANCE = 13;     // the semaphore's count stayed 0
constexpr tx_status TX_THREAD_ERROR = 14;    // the thread is in no state for that
constexpr tx_status TX_PRIORITY_ERROR = 15;  // above 31, or a threshold less urgent than that
constexpr tx_status TX_DELETE_ERROR = 17;    // the thread has neither ended nor been terminated
constexpr tx_status TX_NOT_AVAILABLE = 29;   // another thread kept the mutex
constexpr tx_status TX_NOT_OWNED = 30;       // the mutex is another thread's

constexpr std::uint32_t TX_NO_WAIT = 0;
constexpr std::uint32_t TX_WAIT_FOREVER = 0xFFFFFFFF;
constexpr std::uint32_t TX_TICKS_PER_SECOND = 100;
constexpr std::uint32_t TX_MSEC_PER_TICK = 1000 / TX_TICKS_PER_SECOND;
constexpr unsigned TX_PRIORITIES = 32;

struct tx_thread;

// Threads that wait for one object, in FIFO order.
struct tx_waiters {
    tx_thread *first = nullptr;
    tx_thread *last = nullptr;
    unsigned count = 0;
};

// An entry of the kernel's time-out list.
struct tx_alarm {
    void (*expire)(void *owner) = nullptr;
    void *owner = nullptr;
    std::uint64_t due = 0;
    bool set = false;
    tx_alarm *next = nullptr;
    tx_alarm *previous = nullptr;
};

// --- threads

// The argument is a number, or a pointer as a number.
using tx_entry = void (*)(std::uintptr_t argument);

enum tx_state : unsigned {
    TX_READY,       // or running
    TX_COMPLETED,   // its function returned
    TX_TERMINATED,  // or never created
    TX_SUSPENDED,
    TX_SLEEP,
    // The rest wait for an object. Those from TX_BLOCK_MEMORY to TX_TCP_IP don't occur.
    TX_QUEUE_SUSP,
    TX_SEMAPHORE_SUSP,
    TX_EVENT_FLAG,
    TX_BLOCK_MEMORY,
    TX_BYTE_MEMORY,
    TX_IO_DRIVER,
    TX_FILE,
    TX_TCP_IP,
    TX_MUTEX_SUSP,
};

struct tx_mutex;

struct tx_thread {
    const char *name = nullptr;
    tx_state state = TX_TERMINATED;
    unsigned priority = 0;      // as it counts now, an inherited one included
    unsigned own_priority = 0;  // as it was set
    unsigned threshold = 0;     // only threads more urgent than this take the core away
    // Ticks before the next thread of the priority has its turn; 0: none.
    std::uint32_t time_slice = 0;
    std::uint32_t slice_left = 0;
    std::uint32_t run_count = 0;
    std::uint8_t *stack_start = nullptr;
    std::uint32_t stack_size = 0;
    int error = 0;  // an error number that belongs to the thread, free for the layers above

    // What it waits for, by the state: a tx_queue, tx_semaphore, tx_event_flags or tx_mutex.
    const void *waits_for = nullptr;
    std::uint32_t wanted_flags = 0;
    unsigned flags_option = 0;
    bool sends_in_front = false;
    const void *wait_address = nullptr;  // where it called the kernel to wait
    tx_alarm time_out;

    // Every thread that was created and not deleted is on one ring.
    tx_thread *created_next = nullptr;
    tx_thread *created_previous = nullptr;

    struct tx_thread_core *core = nullptr;  // the kernel's own part
};

// Creates a thread with a stack of its own, of at least `stack_size` bytes and 512 KiB, filled with
// 0xA5. `threshold` (the priority, or a more urgent one) and `time_slice` are as in the record.
// Without `auto_start` the thread is suspended.
tx_status tx_thread_create(tx_thread &thread, const char *name, tx_entry entry,
                           std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                           unsigned threshold, std::uint32_t time_slice, bool auto_start);
// Creates a thread that runs at once, with the smallest stack and no time slice.
inline tx_status tx_thread_start(tx_thread &thread, const char *name, tx_entry entry,
                                 unsigned priority, std::uintptr_t argument = 0)
{
    return tx_thread_create(thread, name, entry, argument, 0, priority, priority, 0, true);
}
// Whether the thread was created, and not deleted since.
inline bool tx_thread_is_created(const tx_thread &thread)
{
    return thread.core != nullptr;
}
tx_status tx_thread_delete(tx_thread &thread);
// Ends the thread wherever it is. Like one that returns, it gives back its mutexes and nothing
// else.
tx_status tx_thread_terminate(tx_thread &thread);
// A thread that waits is suspended when its wait has ended.
tx_status tx_thread_suspend(tx_thread &thread);
tx_status tx_thread_resume(tx_thread &thread);
tx_status tx_thread_sleep(std::uint32_t ticks);
// Lets other ready threads of the same priority have their turn.
void tx_thread_relinquish();
// Sets the thread's threshold to the priority, too. Here and below the old value isn't stored if
// the pointer is null.
tx_status tx_thread_priority_change(tx_thread &thread, unsigned priority, unsigned *old_priority);
tx_status tx_thread_preemption_change(tx_thread &thread, unsigned threshold,
                                      unsigned *old_threshold);

// The running thread, or null before the first one and while an interrupt is served with none.
tx_thread *tx_thread_identify();
// Any thread of the ring, or null.
tx_thread *tx_thread_created_ring();
// The thread's stack pointer; approximate for the running thread.
const void *tx_thread_stack_pointer(const tx_thread &thread);
// The frame in which the thread left off, for a backtrace; null for the running one.
const void *tx_thread_frame(const tx_thread &thread);
// Ticks until the thread's time-out, 0 when it has none.
std::uint32_t tx_thread_ticks_left(const tx_thread &thread);

// --- mutexes: a thread may take one again that it has, and gives it back as often

struct tx_mutex {
    const char *name = nullptr;
    bool inherit = false;  // the owner is at least as urgent as those who wait
    tx_thread *owner = nullptr;
    std::uint32_t count = 0;
    tx_waiters waiters;
    tx_mutex *next_owned = nullptr;
};

tx_status tx_mutex_create(tx_mutex &mutex, const char *name, bool inherit);
tx_status tx_mutex_delete(tx_mutex &mutex);
tx_status tx_mutex_get(tx_mutex &mutex, std::uint32_t wait);
tx_status tx_mutex_put(tx_mutex &mutex);
// Whether a thread waits for it.
bool tx_mutex_is_wanted(const tx_mutex &mutex);

// --- counting semaphores

struct tx_semaphore {
    const char *name = nullptr;
    std::uint32_t count = 0;
    tx_waiters waiters;
};

tx_status tx_semaphore_create(tx_semaphore &semaphore, const char *name, std::uint32_t count);
tx_status tx_semaphore_delete(tx_semaphore &semaphore);
tx_status tx_semaphore_get(tx_semaphore &semaphore, std::uint32_t wait);
tx_status tx_semaphore_put(tx_semaphore &semaphore);

// --- queues of messages of 1 to 16 words of 32 bits

struct tx_queue {
    const char *name = nullptr;
    unsigned words = 0;
    std::uint32_t capacity = 0;
    std::uint32_t enqueued = 0;
    std::uint32_t first = 0;
    std::uint32_t *storage = nullptr;
    tx_waiters receivers;
    tx_waiters senders;
};

// Storage is the caller's, and takes as many messages as fit whole.
tx_status tx_queue_create(tx_queue &queue, const char *name, unsigned words, void *storage,
                          std::uint32_t storage_bytes);
tx_status tx_queue_delete(tx_queue &queue);
tx_status tx_queue_send(tx_queue &queue, const void *message, std::uint32_t wait);
// Puts the message before all others.
tx_status tx_queue_front_send(tx_queue &queue, const void *message, std::uint32_t wait);
tx_status tx_queue_receive(tx_queue &queue, void *message, std::uint32_t wait);
// Drops all messages, also those that wait for room: their senders get TX_SUCCESS.
tx_status tx_queue_flush(tx_queue &queue);

// --- event flags: 32 bits

struct tx_event_flags {
    const char *name = nullptr;
    std::uint32_t flags = 0;
    tx_waiters waiters;
};

constexpr unsigned TX_OR = 0;         // any of the wanted flags
constexpr unsigned TX_OR_CLEAR = 1;   // any, and those are cleared
constexpr unsigned TX_AND = 2;        // all of them
constexpr unsigned TX_AND_CLEAR = 3;  // all, and they are cleared

tx_status tx_event_flags_create(tx_event_flags &group, const char *name);
tx_status tx_event_flags_delete(tx_event_flags &group);
// Sets flags (TX_OR), or keeps only those (TX_AND).
tx_status tx_event_flags_set(tx_event_flags &group, std::uint32_t flags, unsigned option);
// Stores in `actual` (unless it is null) all flags of the group, also those that aren't wanted, as
// they were when the wait ended, before any were cleared. After a time-out it has those from the
// start of the wait.
tx_status tx_event_flags_get(tx_event_flags &group, std::uint32_t wanted, unsigned option,
                             std::uint32_t *actual, std::uint32_t wait);

// --- timers: the callback runs in the kernel's timer thread and must not wait

struct tx_timer {
    const char *name = nullptr;
    tx_entry callback = nullptr;
    std::uintptr_t argument = 0;
    std::uint32_t first_ticks = 0;
    std::uint32_t period_ticks = 0;  // 0: only once
    tx_alarm alarm;
    tx_timer *next_expired = nullptr;
};

tx_status tx_timer_create(tx_timer &timer, const char *name, tx_entry callback,
                          std::uintptr_t argument, std::uint32_t first_ticks,
                          std::uint32_t period_ticks, bool auto_start);
tx_status tx_timer_delete(tx_timer &timer);
tx_status tx_timer_activate(tx_timer &timer);
tx_status tx_timer_deactivate(tx_timer &timer);
// Gives a stopped timer new times, which count when it is activated.
tx_status tx_timer_change(tx_timer &timer, std::uint32_t first_ticks, std::uint32_t period_ticks);

// --- time and state

// Ticks since the start.
std::uint32_t tx_time_get();

// Whether the first thread is still to run.
bool tx_initialising();
bool tx_in_interrupt();
bool tx_in_timer_thread();
