// Threads and an interrupt make random kernel calls, and the kernel's invariants are checked after
// each. A failure names its seed, which reproduces it.
#include "testing/kernel_fixture.h"

#include <algorithm>
#include <random>

#include "kits/kernel/start.h"
#include "machine/core/core.h"

namespace {

using namespace std::chrono_literals;

constexpr unsigned programs = 300;
constexpr unsigned steps = 40;
constexpr std::uint32_t worker_count = 6;
constexpr unsigned mutex_count = 3;
// Small enough that six workers often find the queue full, and so senders wait as well as
// receivers.
constexpr unsigned message_words = 2, queue_capacity = 3;

struct program;

struct worker {
    program *owner = nullptr;
    tx_thread thread;
    bool in_turn = false;  // between two calls that may wait
};

struct program {
    // Seed 6 both changes priorities and terminates threads, 4 only changes priorities, 3 only
    // terminates, and 5 does neither.
    explicit program(unsigned seed)
        : random{seed}, changes_priorities{seed % 2 == 0}, terminates{seed % 3 == 0}
    {
    }

    std::minstd_rand random;
    bool changes_priorities;
    bool terminates;
    worker workers[worker_count];
    tx_mutex mutexes[mutex_count];
    // The test's own record of who holds each mutex, kept apart from the kernel's so that two
    // holders at once are noticed.
    const worker *holders[mutex_count] = {};
    tx_semaphore semaphore;
    tx_queue queue;
    std::uint32_t storage[message_words * queue_capacity];
    tx_event_flags flags;
    // Successful calls only, for the balance that run() draws up at the end.
    std::uint32_t puts = 0, gets = 0, sent = 0, received = 0;

    // Divides because the first number is a multiple of the seed, whose remainders have already
    // chosen what the program does.
    unsigned draw(unsigned below) { return static_cast<unsigned>(random() / 7 % below); }
    unsigned draw_priority() { return 17 + draw(6); }  // less urgent than the test itself
    // Never without a limit: workers get mutexes in any order and may block each other in a ring,
    // which a time-out of 1 to 4 ticks breaks up.
    std::uint32_t draw_wait() { return draw(3) == 0 ? TX_NO_WAIT : draw(4) + 1; }
    worker &draw_worker() { return workers[draw(worker_count)]; }
};

// What kernel.h promises of thresholds: only threads more urgent than this take the core away.
unsigned effective_threshold(const tx_thread &thread)
{
    // Inherited urgency can go beyond the threshold: with a threshold of 15 and a lent priority of
    // 10 the result is 10.
    return std::min(thread.threshold, thread.priority);
}

// --- what must hold

void expect_the_most_urgent_runs(const program &all, const worker &self)
{
    for (const worker &other : all.workers) {
        if (&other == &self || other.thread.state != TX_READY)
            continue;
        // Lower numbers are more urgent. If this thread has an effective threshold of 18, a ready
        // one of 18 may wait but one of 17 should have taken the core.
        EXPECT_GE(other.thread.priority, effective_threshold(self.thread)) << "should run instead";
        // The other was computing when this one took over, which needs a priority above its
        // threshold: against 18, at least 17. Where priorities change, today's values don't tell
        // what held at the switch, so this isn't checked.
        if (other.in_turn && !all.changes_priorities) {
            EXPECT_LT(self.thread.priority, effective_threshold(other.thread))
                << "took the core amid a turn";
        }
    }
}

// Works out from scratch what the kernel keeps up to date step by step. One level is enough,
// because a waiter's priority already includes what others have lent to it.
void expect_lent_urgency(const program &all)
{
    for (const worker &one : all.workers) {
        unsigned expected = one.thread.own_priority;
        for (const worker &other : all.workers) {
            if (other.thread.state != TX_MUTEX_SUSP)
                continue;
            auto &mutex = *static_cast<const tx_mutex *>(other.thread.waits_for);
            // A released mutex goes straight to a waiter, so none is free while somebody waits for
            // it.
            EXPECT_NE(mutex.owner, nullptr) << "waits for a free mutex";
            if (mutex.inherit && mutex.owner == &one.thread)
                expected = std::min(expected, other.thread.priority);
        }
        EXPECT_EQ(one.thread.priority, expected);
    }
}

void expect_nobody_waits_in_vain(const program &all)
{
    // Each pair excludes the other: a count, a message or a free slot goes to a waiter at once
    // instead of being kept beside it.
    EXPECT_TRUE(all.semaphore.count == 0 || all.semaphore.waiters.count == 0);
    EXPECT_TRUE(all.queue.enqueued == 0 || all.queue.receivers.count == 0);
    EXPECT_TRUE(all.queue.enqueued == all.queue.capacity || all.queue.senders.count == 0);
}

// --- what a worker may do

void suspend(worker &other)
{
    // Ends the turn first, since the worker may be suspending itself; otherwise whoever runs next
    // would be blamed for taking the core.
    other.in_turn = false;
    tx_thread_suspend(other.thread);
}

void use_mutex(program &all, worker &self)
{
    unsigned which = all.draw(mutex_count);
    std::uint32_t wait = all.draw_wait();
    std::uint32_t start = tx_time_get();
    tx_status status = tx_mutex_get(all.mutexes[which], wait);
    if (status != TX_SUCCESS) {
        EXPECT_EQ(status, TX_NOT_AVAILABLE);
        // A time-out may come late but not early. The unsigned difference holds even if the tick
        // counter wraps in between.
        EXPECT_GE(tx_time_get() - start, wait);
        return;
    }
    // The former holder is nobody, or this worker itself when it gets the same mutex again;
    // anybody else means two owners.
    const worker *outer = std::exchange(all.holders[which], &self);
    EXPECT_TRUE(!outer || outer == &self);
    // Goes deeper with a chance of one in two, into a mutex that may be the same or another, so
    // both nested counts and chains of owners occur.
    if (all.draw(2) == 0)
        use_mutex(all, self);
    if (all.draw(2) == 0)
        tx_thread_sleep(all.draw(3));
    EXPECT_EQ(all.holders[which], &self);
    // Restored before the put, which may switch to the next owner at once, and that one expects to
    // find no other holder.
    all.holders[which] = outer;
    EXPECT_EQ(tx_mutex_put(all.mutexes[which]), TX_SUCCESS);
}

void get_semaphore(program &all, worker &)
{
    if (tx_semaphore_get(all.semaphore, all.draw_wait()) == TX_SUCCESS)
        all.gets += 1;
}

void put_semaphore(program &all, worker &)
{
    all.puts += 1;
    tx_semaphore_put(all.semaphore);
}

void send(program &all, worker &)
{
    std::uint32_t value = all.draw(1000);
    // The second word is the complement of the first, so receive() notices a message mixed from
    // two or copied in part.
    std::uint32_t message[message_words] = {value, ~value};
    auto call = all.draw(2) == 0 ? tx_queue_send : tx_queue_front_send;
    if (call(all.queue, message, all.draw_wait()) == TX_SUCCESS)
        all.sent += 1;
}

void receive(program &all, worker &)
{
    std::uint32_t message[message_words];
    if (tx_queue_receive(all.queue, message, all.draw_wait()) != TX_SUCCESS)
        return;
    all.received += 1;
    EXPECT_EQ(message[0], ~message[1]);
}

void set_flags(program &all, worker &)
{
    tx_event_flags_set(all.flags, 1u << all.draw(3), TX_OR);
}

void get_flags(program &all, worker &)
{
    // 1 to 7, which is every non-empty choice of the three flags that set_flags() can set.
    std::uint32_t wanted = 1 + all.draw(7);
    std::uint32_t seen;
    constexpr unsigned options[] = {TX_OR, TX_OR_CLEAR, TX_AND, TX_AND_CLEAR};
    unsigned option = options[all.draw(std::size(options))];
    if (tx_event_flags_get(all.flags, wanted, option, &seen, all.draw_wait()) != TX_SUCCESS)
        return;
    // `seen` holds the flags from before any clearing, so it must still contain what was waited
    // for.
    if (option == TX_AND || option == TX_AND_CLEAR)
        EXPECT_EQ(seen & wanted, wanted);
    else
        EXPECT_NE(seen & wanted, 0u);
}

// A message or count that the thread was about to receive is lost with it; its mutexes are
// released.
void terminate(program &all, worker &other)
{
    other.in_turn = false;
    // Done before the call, which passes the mutexes on to waiters that would find the old holder
    // here. It also can't be left for later because the worker may be terminating itself.
    std::ranges::replace(all.holders, &other, nullptr);
    tx_thread_terminate(other.thread);
}

void compute(program &all, worker &self)
{
    // A worker with a time slice may lose the core to its equals at any tick, so only those
    // without one claim an undisturbed turn.
    self.in_turn = self.thread.time_slice == 0;
    for (unsigned i = all.draw(20); i > 0; --i) {
        // Up to 19 times half a millisecond, long enough for interrupts to arrive in between.
        machine::spin(500us);
        expect_the_most_urgent_runs(all, self);
    }
    self.in_turn = false;
}

void meddle(program &all, worker &)
{
    if (all.terminates && all.draw(20) == 0)
        terminate(all, all.draw_worker());
    worker &any = all.draw_worker();
    tx_thread &other = any.thread;
    // The last two cases are drawn only where priorities may change; the target can be the caller
    // itself in all of them.
    switch (all.draw(all.changes_priorities ? 5 : 3)) {
    case 0:
        suspend(any);
        break;
    case 1:
        tx_thread_resume(other);
        break;
    case 2:
        tx_thread_relinquish();
        break;
    case 3:
        tx_thread_priority_change(other, all.draw_priority(), nullptr);
        break;
    default:
        // From 0, which lets nobody take the core, up to the thread's own priority, which protects
        // it from no more than its equals.
        tx_thread_preemption_change(other, all.draw(other.own_priority + 1), nullptr);
    }
}

void work(std::uintptr_t argument)
{
    static constexpr void (*actions[])(program &, worker &) = {
        use_mutex, get_semaphore, put_semaphore, send,   receive,
        set_flags, get_flags,     compute,       meddle,
    };
    auto &self = *reinterpret_cast<worker *>(argument);
    program &all = *self.owner;
    for (unsigned i = 0; i < steps; ++i) {
        actions[all.draw(std::size(actions))](all, self);
        // Checked by the worker that has the core, right after its call, so a broken rule shows
        // close to the action that broke it.
        expect_the_most_urgent_runs(all, self);
        expect_lent_urgency(all);
        expect_nobody_waits_in_vain(all);
    }
}

// An interrupt that comes at random times, and does what handlers may.
void serve_interrupt(program &all)
{
    tx_irq_enter();
    worker &any = all.draw_worker();
    // A handler can't wait: when there is no count, get_semaphore() fails even with a time-out
    // drawn, and counts nothing.
    void (*const actions[])(program &, worker &) = {put_semaphore, get_semaphore, set_flags};
    actions[all.draw(std::size(actions))](all, any);
    if (all.draw(2) == 0)
        suspend(any);
    else
        tx_thread_resume(any.thread);
    tx_irq_leave();
}

bool all_ended(const program &all)
{
    return std::ranges::all_of(all.workers, [](const worker &one) {
        return one.thread.state == TX_COMPLETED || one.thread.state == TX_TERMINATED;
    });
}

void run(program &all)
{
    for (tx_mutex &mutex : all.mutexes) {
        bool is_last = &mutex == &all.mutexes[mutex_count - 1];
        // Inheritance is left to the programs that change priorities, since lent urgency would
        // upset the check of turns. The last mutex never inherits, so both kinds are mixed there.
        tx_mutex_create(mutex, "mutex", all.changes_priorities && !is_last);
    }
    tx_semaphore_create(all.semaphore, "semaphore", 0);
    tx_queue_create(all.queue, "queue", message_words, all.storage, sizeof all.storage);
    tx_event_flags_create(all.flags, "flags");
    for (worker &one : all.workers) {
        one.owner = &all;
        unsigned priority = all.draw_priority();
        // One worker in three gets a threshold from 0 to its priority; for the others it equals
        // the priority and has no effect.
        unsigned threshold = all.draw(3) == 0 ? all.draw(priority + 1) : priority;
        tx_thread_create(one.thread, "worker", work, reinterpret_cast<std::uintptr_t>(&one), 0,
                         priority, threshold, all.draw(3), true);
    }
    machine::event interrupt{[&] {
        machine::interrupt([&] { serve_interrupt(all); });
        // Arms itself again after 1 to 3000 microseconds, so it goes on until it is cancelled
        // below.
        interrupt.after(machine::microseconds{1 + all.draw(3000)});
    }};
    interrupt.after(1ms);
    // Gives up after 1000 rounds of 10 ticks, so a hang becomes a failure. The resuming is needed
    // because a worker left suspended by the others would never end.
    for (unsigned i = 0; i < 1000 && !all_ended(all); ++i) {
        tx_thread_sleep(10);
        for (worker &one : all.workers)
            tx_thread_resume(one.thread);
    }
    interrupt.cancel();
    // Leaves time for an interrupt that was already raised when the event was cancelled, as it
    // still uses the program.
    tx_thread_sleep(1);

    EXPECT_TRUE(all_ended(all));
    // A terminated thread can take a count or message with it, so the sums hold only without that.
    // Otherwise 10 puts and 7 gets have to leave a count of 3.
    if (!all.terminates) {
        EXPECT_EQ(all.puts, all.gets + all.semaphore.count);
        EXPECT_EQ(all.sent, all.received + all.queue.enqueued);
    }
    // Holds for terminated workers too, whose mutexes the kernel has to release.
    for (const tx_mutex &mutex : all.mutexes)
        EXPECT_EQ(mutex.owner, nullptr);
    for (worker &one : all.workers)
        EXPECT_EQ(tx_thread_delete(one.thread), TX_SUCCESS);
}

}  // namespace

class RandomPrograms : public kernel_test {};

TEST_F(RandomPrograms, keep_all_promises)
{
    // Stops at the first seed that fails, so the trace names just that one.
    for (unsigned seed = 1; seed <= programs && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        // Fresh kernel objects and counters for each seed, so no program depends on the one before
        // and a seed can be run alone.
        auto all = std::make_unique<program>(seed);
        run(*all);
    }
}
