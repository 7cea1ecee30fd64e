/*
 * Runs the firmware on a simulated board within a test process, and turns a hang, a reset or a
 * halt into an exit with a report. The constructor sets the time limit and the hooks.
 * start_kernel() then makes its caller a kernel thread, which run_for() and wait_until() put to
 * sleep while the board goes on. Console bytes gather in one string, which take_console() empties
 * and a halt report prints.
 */
#include "testing/board_fixture.h"

#include <cstdio>
#include <cstring>
#include <unistd.h>
#include <utility>

#include "common/base/debug/exceptions.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/cpu.h"
#include "kits/kernel/mechanics.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "testing/kernel_start.h"
#include "testing/message_history.h"

namespace {

// The tick never ends, so a test that waits in vain would run on and on.
constexpr std::chrono::hours longest_wait = 3h;

// _exit() runs no destructors or exit handlers, which could pull the board from under its threads.
[[noreturn]] void give_up(const char *reason)
{
    std::fprintf(stderr, "%s\n", reason);
    print_message_history();
    _exit(1);
}

}  // namespace

test_board::test_board(const std::string &state_folder, machine::stored_bytes::keep what)
    : board{state_folder, what},
      patience_{[] { give_up("The test has waited for three hours of the board's time."); }}
{
    keep_message_history();
    patience_.after(longest_wait);
    on_reset([] { give_up("The firmware has reset the chip."); });
    serial(0).connect([this](std::uint8_t byte) { console_ += static_cast<char>(byte); });
    machine::set_halt_action([this] { report_halt(); });
}

void test_board::start_kernel(tx_thread &self)
{
    hwconfig_read_boot_words();
    cpu_set_vectors({.irq = irq_serve_request, .fault = exc_serve_fault});
    tx_kernel_enter_as(self, "test", test_priority, start_tick_and_heaps);
}

void test_board::run_for(std::chrono::nanoseconds time)
{
    patience_.after(longest_wait);  // a test that goes on may last longer
    mechanics_sleep_for(time);
}

testing::AssertionResult test_board::wait_until(const std::function<bool()> &condition,
                                                std::chrono::nanoseconds limit,
                                                std::chrono::nanoseconds period)
{
    using seconds = std::chrono::duration<double>;
    const auto begin = machine::now();
    // The condition comes before the limit, so it is tested at least once, even with a limit of
    // zero. The wait can overrun by a period: with a limit of 5 ms and a period of 2 ms, the tests
    // come at about 0, 2, 4 and 6 ms, and the last one fails.
    while (!condition()) {
        if (auto waited = machine::now() - begin; waited >= limit)
            return testing::AssertionFailure()
                   << "waited " << seconds{waited}.count() << " s of the board's time";
        run_for(period);
    }
    return testing::AssertionSuccess();
}

bool test_board::flash_holds(std::string_view bytes)
{
    auto flash = flash_cells().get();
    return memmem(flash.data(), flash.size(), bytes.data(), bytes.size()) != nullptr;
}

std::string test_board::take_console()
{
    return std::exchange(console_, {});
}

// Ends the process. Where a halt is expected this is a forked copy; otherwise the test has failed.
void test_board::report_halt()
{
    // Bytes still being sent have to reach console_ before it is printed, or the report would lack
    // its end.
    serial(0).finish_sending();
    std::fprintf(stderr, "The firmware halted. Its console:\n%s\n", console_.c_str());
    print_message_history();
    _exit(halt_status);
}

void board_test::SetUp()
{
    // A failed assertion returns from here, so the kernel isn't entered a second time.
    ASSERT_TRUE(tx_initialising()) << "The kernel starts once: run this through ctest";
    board.start_kernel(self);
}
