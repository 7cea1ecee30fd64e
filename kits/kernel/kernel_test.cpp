/*
 * Checks the kernel's order of running, its waits and its clock with threads that really run. The
 * test is itself a kernel thread and starts helpers around its own priority. A more urgent helper
 * runs inside its constructor until it blocks or ends, while a less urgent one has to wait until
 * the test sleeps. That makes the order predictable, so tests can compare a string of letters, or
 * the kernel's own records, with exact values.
 */
#include "testing/kernel_fixture.h"

#include <future>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "kits/board/cpu.h"
#include "kits/kernel/guards.h"
#include "kits/kernel/outside.h"

namespace {

// Threads write here what they do, in order.
std::string story;

// Needs no lock, since one kernel thread runs at a time.
void tell(char what)
{
    story += what;
}

// A thread that runs a lambda, and is deleted with it. The test itself has priority 16. The
// threshold is the priority unless it is given.
class helper {
public:
    // The thread is created in the body, when body_ is already in place, because an urgent one
    // calls it before the constructor returns. It gets the helper's address, so the helper has to
    // stay where it is.
    helper(unsigned priority, std::function<void()> body,
           std::optional<unsigned> threshold = std::nullopt, std::uint32_t slice = 0)
        : body_{std::move(body)}
    {
        auto run = [](std::uintptr_t self) { reinterpret_cast<helper *>(self)->body_(); };
        tx_thread_create(thread, "helper", run, reinterpret_cast<std::uintptr_t>(this), 0, priority,
                         threshold.value_or(priority), slice, true);
    }
    // Terminates first, as a thread that still waits can't be deleted. The statuses are ignored:
    // the thread may have ended, or been deleted by the test.
    ~helper()
    {
        tx_thread_terminate(thread);
        tx_thread_delete(thread);
    }

    tx_thread thread;

private:
    std::function<void()> body_;
};

}  // namespace

class Threads : public kernel_test {};

TEST_F(Threads, run_by_urgency)
{
    // Less urgent than the test, so it gets the core only in the sleep below, while the next
    // helper is done before its constructor returns.
    helper less{20, [] { tell('l'); }};
    tell('t');
    helper more{10, [] { tell('m'); }};
    tell('t');
    tx_thread_sleep(1);
    EXPECT_EQ(story, "tmtl");
}

TEST_F(Threads, a_threshold_keeps_others_out_even_after_a_preemption)
{
    tx_semaphore go;
    tx_semaphore_create(go, "go", 0);
    helper urgent{5, [&] {
                      tx_semaphore_get(go, TX_WAIT_FOREVER);
                      tell('u');
                  }};
    std::unique_ptr<helper> middle;
    constexpr unsigned threshold = 10;  // lets the urgent one in, and not the middle one
    // The middle thread, at 12, is more urgent than 15 but not than the threshold of 10, so it
    // stays out. The put lets in the urgent one, at 5, and afterwards the core must come back here
    // for 'G' rather than go to the middle thread. All three are more urgent than the test, so the
    // story is complete when this constructor returns.
    helper guarded{15,
                   [&] {
                       tell('g');
                       middle = std::make_unique<helper>(12, [] { tell('m'); });
                       tx_semaphore_put(go);
                       tell('G');
                   },
                   threshold};
    EXPECT_EQ(story, "guGm");
}

TEST_F(Threads, of_one_priority_share_the_core_in_time_slices)
{
    // Its short runs don't give the others a fresh slice each time.
    helper urgent{10, [] {
                      for (;;)
                          tx_thread_sleep(1);
                  }};
    bool stop = false;
    auto spin = [&](char who) {
        while (!stop) {
            // Tells only when the other thread wrote last, so that a letter stands for a turn and
            // not for a pass of the loop.
            if (story.empty() || story.back() != who)
                tell(who);
            cpu_relax();
        }
    };
    constexpr std::uint32_t slice = 2;
    helper a{20, [&] { spin('a'); }, std::nullopt, slice};
    helper b{20, [&] { spin('b'); }, std::nullopt, slice};
    // Nine ticks hold four slices of 2. If each wake-up of the urgent thread renewed the slice, it
    // would never run out and 'b' would not appear.
    tx_thread_sleep(9);
    stop = true;
    EXPECT_EQ(story.substr(0, 4), "abab");
}

TEST_F(Threads, sleep_as_long_as_they_say)
{
    std::uint32_t start = tx_time_get();
    // Ten minutes at 10 ms a tick, but simulated time jumps ahead while no thread has work.
    tx_thread_sleep(60000);
    EXPECT_EQ(tx_time_get() - start, 60000u);
}

TEST_F(Threads, can_be_deleted_only_when_they_ended)
{
    helper waiting{10, [] { tx_thread_sleep(100); }};
    EXPECT_EQ(tx_thread_delete(waiting.thread), TX_DELETE_ERROR);
    // One tick longer than the helper's sleep, so its function has returned by then.
    tx_thread_sleep(101);
    EXPECT_EQ(waiting.thread.state, TX_COMPLETED);
    EXPECT_EQ(tx_thread_delete(waiting.thread), TX_SUCCESS);
}

TEST_F(Threads, suspended_while_waiting_stay_so_afterwards)
{
    helper sleeper{10, [] {
                       tx_thread_sleep(5);
                       tell('s');
                   }};
    tx_thread_suspend(sleeper.thread);
    // The helper's 5 ticks run out in here, yet it stays suspended and tells nothing until it is
    // resumed.
    tx_thread_sleep(10);
    EXPECT_EQ(story, "");
    tx_thread_resume(sleeper.thread);
    EXPECT_EQ(story, "s");
}

TEST_F(Threads, keep_the_hosts_record_of_exceptions_apart)
{
    helper other{10, [] {
                     for (;;) {
                         try {
                             throw 2;
                         } catch (int) {
                             tx_thread_sleep(1);
                         }
                     }
                 }};
    try {
        throw 1;
    } catch (int caught) {
        // Both threads now sleep inside a catch block, and their handlers overlap instead of
        // nesting. The bare throw below needs this thread's own current exception: without one,
        // C++ ends the program.
        tx_thread_sleep(3);
        EXPECT_EQ(caught, 1);
        EXPECT_THROW(throw, int);
    }
}

class Mutexes : public kernel_test {};

TEST_F(Mutexes, lend_the_owner_the_urgency_of_those_who_wait)
{
    tx_mutex outer, inner;
    tx_mutex_create(outer, "outer", true);
    tx_mutex_create(inner, "inner", true);
    tx_semaphore go;
    tx_semaphore_create(go, "go", 0);

    helper last{25, [&] {
                    mutex_guard guard{inner};
                    tx_semaphore_get(go, TX_WAIT_FOREVER);
                    tell('l');
                }};
    // Lets the less urgent helper run until it holds `inner` and waits for `go`.
    tx_thread_sleep(1);
    helper middle{22, [&] {
                      mutex_guard first{outer};
                      mutex_guard second{inner};
                      tell('m');
                  }};
    tx_thread_sleep(1);
    helper urgent{10, [&] {
                      mutex_guard guard{outer};
                      tell('u');
                  }};
    // The loan passes along a chain: the urgent thread waits for `outer`, whose owner waits for
    // `inner`, so the owner of that counts as 10 too.
    EXPECT_EQ(last.thread.priority, 10u);
    EXPECT_EQ(middle.thread.priority, 10u);
    // The last thread now runs at 10, ahead of the test. Giving back `inner` lets the middle one
    // go on, and giving back `outer` the urgent one, all before the put returns.
    tx_semaphore_put(go);
    EXPECT_EQ(story, "lmu");
    EXPECT_EQ(last.thread.priority, 25u);
    EXPECT_EQ(middle.thread.priority, 22u);
}

TEST_F(Mutexes, are_taken_again_by_their_owner_and_time_out_for_others)
{
    tx_mutex mutex;
    tx_mutex_create(mutex, "mutex", true);
    mutex_guard once{mutex};
    mutex_guard twice{mutex};
    helper other{10, [&] {
                     if (tx_mutex_get(mutex, 5) == TX_NOT_AVAILABLE)
                         tell('n');
                     if (tx_mutex_put(mutex) == TX_NOT_OWNED)
                         tell('o');
                 }};
    // The helper has already blocked in its constructor, so its urgency counts here at once.
    EXPECT_EQ(self.priority, 10u);
    EXPECT_TRUE(tx_mutex_is_wanted(mutex));
    // Outlasts the helper's wait of 5 ticks. The loan must end with the time-out, although the
    // mutex was never given back.
    tx_thread_sleep(6);
    EXPECT_EQ(self.priority, self.own_priority);
    EXPECT_FALSE(tx_mutex_is_wanted(mutex));
    EXPECT_EQ(story, "no");
}

TEST_F(Mutexes, pass_on_when_their_owner_ends)
{
    tx_mutex mutex;
    tx_mutex_create(mutex, "mutex", true);
    // The owner never puts the mutex: in the first round its function returns after 5 ticks, in
    // the second it is terminated in its sleep. Each time the waiting helper has to get it.
    for (bool terminated : {false, true}) {
        auto owner = std::make_unique<helper>(20, [&] {
            tx_mutex_get(mutex, TX_WAIT_FOREVER);
            tx_thread_sleep(terminated ? TX_WAIT_FOREVER : 5);
        });
        tx_thread_sleep(1);
        helper next{10, [&] {
                        mutex_guard guard{mutex};
                        tell('n');
                    }};
        if (terminated)
            owner.reset();
        tx_thread_sleep(6);
    }
    EXPECT_EQ(story, "nn");
    EXPECT_EQ(mutex.owner, nullptr);
}

TEST_F(Mutexes, no_longer_lend_the_urgency_of_a_thread_that_is_gone)
{
    tx_mutex mutex;
    tx_mutex_create(mutex, "mutex", true);
    mutex_guard guard{mutex};
    {
        helper other{10, [&] { tx_mutex_get(mutex, TX_WAIT_FOREVER); }};
        EXPECT_EQ(self.priority, 10u);
        // A waiter's new priority has to reach the owner of the mutex it waits for.
        tx_thread_priority_change(other.thread, 5, nullptr);
        EXPECT_EQ(self.priority, 5u);
    }
    // The helper was deleted at the end of the block while still waiting, which must take its loan
    // along.
    EXPECT_EQ(self.priority, self.own_priority);
}

class Queues : public kernel_test {};

TEST_F(Queues, keep_the_order_when_senders_had_to_wait)
{
    constexpr unsigned words = 2, capacity = 3;
    std::uint32_t storage[words * capacity];
    tx_queue queue;
    ASSERT_EQ(tx_queue_create(queue, "queue", words, storage, sizeof storage), TX_SUCCESS);
    helper sender{10, [&] {
                      for (std::uint32_t i = 0; i < 6; ++i) {
                          std::uint32_t message[words] = {i, i * i};
                          tx_queue_send(queue, message, TX_WAIT_FOREVER);
                      }
                  }};
    // The sender has filled the three places and waits with its fourth message.
    EXPECT_EQ(queue.enqueued, capacity);
    for (std::uint32_t i = 0; i < 6; ++i) {
        std::uint32_t message[words];
        // Each receive makes room for the message that waits, so the next one is there without
        // waiting. The square shows that both words belong to the same message.
        ASSERT_EQ(tx_queue_receive(queue, message, TX_NO_WAIT), TX_SUCCESS);
        EXPECT_THAT(message, testing::ElementsAre(i, i * i));
    }
    std::uint32_t message[words];
    EXPECT_EQ(tx_queue_receive(queue, message, 10), TX_QUEUE_EMPTY);
}

TEST_F(Queues, put_a_message_in_front_that_had_to_wait_for_room)
{
    std::uint32_t storage[2];
    tx_queue queue;
    tx_queue_create(queue, "queue", 1, storage, sizeof storage);
    for (std::uint32_t message : {1, 2})
        tx_queue_send(queue, &message, TX_NO_WAIT);
    helper sender{10, [&] {
                      std::uint32_t message = 3;
                      tx_queue_front_send(queue, &message, TX_WAIT_FOREVER);
                  }};
    // Taking 1 makes room, and the waiting 3 must then go in before 2, not behind it.
    for (std::uint32_t expected : {1, 3, 2}) {
        std::uint32_t message;
        tx_queue_receive(queue, &message, TX_NO_WAIT);
        EXPECT_EQ(message, expected);
    }
}

TEST_F(Queues, show_where_a_sender_waits)
{
    std::uint32_t storage = 0, message = 1;
    tx_queue queue;
    tx_queue_create(queue, "queue", 1, &storage, sizeof storage);
    tx_queue_send(queue, &message, TX_NO_WAIT);
    helper sender{10, [&] { tx_queue_send(queue, &message, TX_WAIT_FOREVER); }};
    helper other{10, [&] {
                     message = 2;
                     tx_queue_send(queue, &message, TX_WAIT_FOREVER);
                 }};
    // The queue's only place is taken, so both senders wait. Without this check a missing address
    // would pass as a different one.
    ASSERT_NE(other.thread.wait_address, nullptr);
    EXPECT_NE(sender.thread.wait_address, other.thread.wait_address);
}

class EventFlags : public kernel_test {};

TEST_F(EventFlags, release_all_who_wait_for_them_and_clear_once)
{
    tx_event_flags group;
    tx_event_flags_create(group, "group");
    constexpr std::uint32_t one = 0b0010, other = 0b0100, unwanted = 0b1000;
    std::uint32_t seen[3] = {};
    helper any{10,
               [&] { tx_event_flags_get(group, one | other, TX_OR, &seen[0], TX_WAIT_FOREVER); }};
    helper clearing{
        10, [&] { tx_event_flags_get(group, one, TX_OR_CLEAR, &seen[1], TX_WAIT_FOREVER); }};
    helper all{10,
               [&] { tx_event_flags_get(group, one | other, TX_AND, &seen[2], TX_WAIT_FOREVER); }};
    // Satisfies the first two helpers, which both see the flag though one of them clears it. The
    // third also needs 0b0100 and goes on waiting.
    tx_event_flags_set(group, one, TX_OR);
    EXPECT_THAT(seen, testing::ElementsAre(one, one, 0));
    EXPECT_EQ(group.flags, 0u);
    // The first flag is set again because it was cleared. The result also holds 0b1000, which
    // nobody asked for.
    tx_event_flags_set(group, one | other | unwanted, TX_OR);
    EXPECT_THAT(seen, testing::ElementsAre(one, one, one | other | unwanted));
}

class Timers : public kernel_test {};

TEST_F(Timers, call_back_in_the_timer_thread_until_stopped)
{
    // Static, since the callback becomes a plain function pointer and can't capture.
    static std::vector<std::uint32_t> calls;
    auto callback = [](std::uintptr_t) {
        EXPECT_TRUE(tx_in_timer_thread());
        EXPECT_EQ(tx_thread_sleep(1), TX_WAIT_ERROR);
        calls.push_back(tx_time_get());
    };
    std::uint32_t start = tx_time_get();
    tx_timer timer;
    tx_timer_create(timer, "timer", callback, 0, 5, 2, true);
    // Covers the calls at 5, 7 and 9 ticks. The next would come at 11, after the timer is stopped,
    // and the second sleep shows that it doesn't.
    tx_thread_sleep(10);
    tx_timer_deactivate(timer);
    tx_thread_sleep(10);
    EXPECT_THAT(calls, testing::ElementsAre(start + 5, start + 7, start + 9));
}

class OutsideCalls : public kernel_test {};

TEST_F(OutsideCalls, let_other_threads_go_on_and_may_step_back_in)
{
    helper other{20, [] {
                     for (;;) {
                         tell('.');
                         tx_thread_sleep(1);
                     }
                 }};
    outside_call([&] {
        EXPECT_TRUE(is_outside());
        for (int i = 0; i < 3; ++i) {
            step_inside([&] {
                EXPECT_EQ(tx_thread_identify(), &self);
                tx_thread_sleep(1);
                outside_call([] { EXPECT_TRUE(is_outside()); });
                tell('i');
            });
        }
    });
    EXPECT_FALSE(is_outside());
    EXPECT_EQ(std::count(story.begin(), story.end(), 'i'), 3);
    // The helper has a turn in each of the three sleeps of one tick, so three dots are the least.
    EXPECT_GE(std::count(story.begin(), story.end(), '.'), 3);
}

TEST_F(OutsideCalls, take_no_simulated_time_however_slow_the_host_is)
{
    std::uint32_t start = tx_time_get();
    // The host spends 50 ms, the length of five ticks, and the kernel's clock must not count them.
    outside_call([] { std::this_thread::sleep_for(std::chrono::milliseconds{50}); });
    EXPECT_EQ(tx_time_get(), start);
}

TEST_F(OutsideCalls, end_on_their_own_when_the_thread_is_deleted)
{
    // Static, because the outside function goes on after its helper is gone and so can't rely on
    // anything the helper held.
    static std::promise<void> begun, released, ended;
    {
        helper caller{10, [] {
                          outside_call([] {
                              begun.set_value();
                              released.get_future().wait();
                              ended.set_value();
                          });
                      }};
        // Makes sure that the outside function has begun before the helper is deleted at the end
        // of the block.
        begun.get_future().wait();
    }
    tx_thread_sleep(60000);  // simulated time jumps again, as nothing is outside any more
    // Only now may the outside function finish, long after its thread was deleted, and the test
    // waits until it has.
    released.set_value();
    ended.get_future().wait();
    tx_thread_sleep(1);
}
