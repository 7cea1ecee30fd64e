/*
 * Runs real threads on the board fixture, lets them block in a known way and compares what the
 * helpers and commands report. The threads started here are more urgent than the test's own, which
 * has priority 16, so they reach their wait before the test goes on. Commands are run as text
 * lines, and their output is matched with the exact columns of threads_cmd.cpp.
 */
#include "common/base/threads/threads.h"

#include <utility>

#include "common/base/shell/cmd.h"
#include "common/base/shell/context.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr std::uintptr_t no_argument = 0;
constexpr std::uint32_t least_stack = 0;  // the kernel gives each thread 512 KiB at least

// Writes every byte, so that the fill pattern is gone from that part of the stack; `volatile`
// keeps the compiler from dropping the writes. Then it sleeps for good, which keeps the thread and
// its stack there to be measured.
void use_stack(std::uintptr_t bytes)
{
    auto *space = static_cast<volatile char *>(__builtin_alloca(bytes));
    for (std::uintptr_t i = 0; i < bytes; ++i)
        space[i] = 1;
    tx_thread_sleep(TX_WAIT_FOREVER);
}

}  // namespace

class ThreadHelpers : public board_test {
protected:
    // Priority 5 preempts the test's thread, so `entry` has run up to its first wait when this
    // returns.
    void start(const char *name, tx_entry entry, std::uintptr_t argument)
    {
        ASSERT_EQ(threads_start(thread, name, entry,
                                {.priority = 5, .time_slice = 0, .argument = argument}),
                  TX_SUCCESS);
    }

    // Sets up the commands itself, so a test needs no other preparation before its line.
    std::string run(const char *line)
    {
        cmd_init();
        threads_cmd_register();
        return run_command(line);
    }

    tx_thread thread;
};

TEST_F(ThreadHelpers, measure_how_deep_a_stack_was_used)
{
    start("deep", use_stack, 100000);
    // More than the 100,000 bytes written, since the thread's calls need some stack too. The upper
    // limit leaves ample room for those.
    EXPECT_GT(threads_stack_highwater(thread), 100000u);
    EXPECT_LT(threads_stack_highwater(thread), 150000u);
    EXPECT_EQ(threads_stack_highwater(thread) + threads_stack_unused(thread), thread.stack_size);
}

TEST_F(ThreadHelpers, delete_only_what_has_ended)
{
    start("busy", use_stack, 1);
    // The thread sleeps but has not ended, so it can't be deleted until it is terminated.
    EXPECT_EQ(threads_delete(thread), TX_DELETE_ERROR);
    tx_thread_terminate(thread);
    EXPECT_EQ(threads_delete(thread), TX_SUCCESS);
}

TEST_F(ThreadHelpers, list_what_threads_wait_for)
{
    // Static, because thread entries are plain functions: their lambdas can't capture locals.
    static tx_semaphore semaphore{.name = "paper"};
    static tx_event_flags flags{.name = "door", .flags = 4};
    static tx_queue queue;
    static std::uint32_t storage[4];
    // Messages of one word, with room for four. The queue stays empty, so its reader blocks.
    tx_queue_create(queue, "jobs", 1, storage, sizeof(storage));
    start("reader", [](std::uintptr_t) { tx_semaphore_get(semaphore, TX_WAIT_FOREVER); }, 0);
    tx_thread others[2];
    // Without a name, to be listed as "unknown".
    threads_start(others[0], nullptr,
                  [](std::uintptr_t) {
                      std::uint32_t actual;
                      // Needs bits 0 and 1, while the group holds only 4, which is bit 2. So the
                      // thread keeps waiting.
                      tx_event_flags_get(flags, 0x3, TX_AND, &actual, TX_WAIT_FOREVER);
                  },
                  {.priority = 6, .time_slice = 0});
    // Three different numbers, so that swapped columns would be noticed. threads_start() couldn't
    // set them, as it makes the threshold equal to the priority.
    constexpr unsigned priority = 2, threshold = 1, time_slice = 3;
    threads_create(
        others[1], "worker",
        [](std::uintptr_t) {
            std::uint32_t message;
            tx_queue_receive(queue, &message, TX_WAIT_FOREVER);
        },
        no_argument, least_stack, priority, threshold, time_slice, true);

    // The last line is the test's own thread.
    std::string text = run("os threads --highwater=1 --unused=0");
    EXPECT_THAT(text, HasSubstr("Size   High    PC    State\n"));
    // Created in the order 5, 6, 2 but expected as 2, 5, 6, 16: this checks the sorting as well.
    EXPECT_THAT(text, ContainsRegex("\n 2  1  3 worker  .* QUEUE_SUSP     queue jobs\\(.{8}\\)\n"
                                    " 5  5  0 reader  .* SEMAPHORE_SUSP semaphore "
                                    "paper\\(.{8}\\)=0; 1 threads waiting\n"
                                    " 6  6  0 unknown .* EVENT_FLAG     evgroup "
                                    "door\\(.{8}\\)=0x4; waiting for 0x3; option is 0x2\n"
                                    "16 16  0 test "));
}

TEST_F(ThreadHelpers, refuse_an_unknown_option)
{
    // Only 0 and 1 are values. The usage line follows because the command returns CMD_USAGE_ERROR.
    EXPECT_THAT(run("os threads --unused=2"),
                HasSubstr("Ill formed option, --unused=2, for command os threads\n"
                          "ERROR: Usage: os threads [--highwater=0|1] [--unused=0|1]\n"));
}

TEST_F(ThreadHelpers, check_every_stack)
{
    start("deep", use_stack, 300000);  // of 512 KiB, so that more than 40 % are left
    // Of 524,288 bytes at least 300,000 are used, so at most 224,288 remain, or 42 %. The pattern
    // holds until the use passes some 314,500 bytes.
    EXPECT_THAT(run("os stackcheck"), ContainsRegex("\ndeep +[0-9]+ +3[0-9]+ +[0-9]+ +4[0-9]%\n"));
}

TEST_F(ThreadHelpers, list_threads_that_are_deleted_meanwhile)
{
    static tx_thread *passing;
    // Stands in for a slow output: the first text printed deletes the thread. The lambda captures
    // nothing, hence the static pointer, and its null makes later calls do nothing.
    auto drop = [](void *, const char *, std::uint32_t) {
        if (!passing)
            return;
        // The thread was never started, but it must still be ended before the kernel lets it be
        // deleted.
        tx_thread_terminate(*passing);
        threads_delete(*passing);
        delete std::exchange(passing, nullptr);
    };
    cmd_init();
    threads_cmd_register();
    for (const char *list : {"threads", "os stackcheck"}) {
        passing = new tx_thread;
        constexpr unsigned priority = 30, no_time_slice = 0;
        constexpr bool auto_start = false;
        threads_create(
            *passing, "passing", [](std::uintptr_t) {}, no_argument, least_stack, priority,
            priority, no_time_slice, auto_start);
        cmd_context_exec(cmd_context_create("test", cmd_serial_user), list, drop, nullptr);
        // Null shows that output came and the thread was deleted during it; otherwise the test
        // would prove nothing.
        EXPECT_EQ(passing, nullptr) << list << " printed nothing";
    }
}
