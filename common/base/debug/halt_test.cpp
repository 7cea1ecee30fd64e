/*
 * Lets the firmware fail in many ways and compares what reaches the console before the core stops.
 * The cases cover assertions, exceptions and std::terminate(), the hooks that switch the machine
 * off, the console text still waiting, and backtraces. Fatal statements run as death tests in a
 * child process, so the halt they cause and its count don't carry over to the test itself.
 * Backtraces that don't halt are printed directly and read back from the board's console.
 */
#include "common/base/debug/assert.h"
#include "common/base/debug/backtrace.h"
#include "common/base/debug/console_fixture.h"
#include "common/base/debug/cpp_support.h"
#include "common/base/debug/dbg.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::ExitedWithCode;
using testing::HasSubstr;

namespace {

constexpr std::uint32_t unused_address = 0x50000000;  // no memory and no device answers there

class Halt : public console_test {};

TEST_F(Halt, reports_the_failed_assertion)
{
    EXPECT_HALT(dbg_assert("a > b", "tray.cpp", 42),
                "\r\n\rAssert: \"a > b\" file:tray.cpp line:42\r\n\rValue : 00000000\r\n\r"
                "Thread: test\r\n\rFW Version: 3.2.4.2\r\n\rFW Build String: TIME=");
    // TX_QUEUE_FULL is the kernel's code 0x0b, which must show up as the value in the report.
    tx_status status = TX_QUEUE_FULL;
    EXPECT_HALT(DBG_ASSERT_VALUE(status == TX_SUCCESS, status), "\n\rValue : 0000000b\r");
    EXPECT_HALT(DBG_ASSERT(status == TX_SUCCESS),
                "Assert: \"status == TX_SUCCESS\" file:common/base/debug/halt_test.cpp");
    // Vector 4, with a higher bit that doesn't count.
    EXPECT_HALT(dbg_report_exception(8 + 4, 0x1234),
                "\r\n\rException: 4 : Data Abort (PC=LR-8) : LR=00001234\r\n\rThread: test");
}

TEST_F(Halt, tells_interrupts_from_threads)
{
    // The inner function runs as an interrupt, and tx_irq_enter() tells the kernel so. The report
    // must then name the interrupt instead of a thread. run_for() gives the posted work time to
    // happen.
    auto fail_in_interrupt = [this] {
        machine::post([] {
            machine::interrupt([] {
                tx_irq_enter();
                DBG_ASSERT(false);
            });
        });
        board.run_for(10ms);
    };
    EXPECT_HALT(fail_in_interrupt(), "Value : 00000000\r\n\rISR (or timer thread)\r\n");
}

TEST_F(Halt, ends_what_the_run_time_gives_up)
{
    // Without this handler std::terminate() would end the process without the firmware's report.
    cpp_install_terminate_handler();
    EXPECT_HALT(std::terminate(), "Assert: \"0\" file:common/base/debug/cpp_support.cpp");
}

// --- a safe machine

void heater_off()
{
    dbg_polled_puts("<heater off>");
}

// Checks from inside a hook that interrupts are masked already. Were they not, this assertion
// would fail and a second halt would spoil the expected output.
void motor_off()
{
    dbg_polled_puts("<motor off>");
    DBG_ASSERT(cpu_irq_masked());
}

// Starts a second halt while the first one is still running its hooks.
void fail()
{
    DBG_ASSERT_TEXT("a broken hook", false);
}

TEST_F(Halt, switches_the_machine_off_before_it_reports)
{
    EXPECT_EQ(dbg_register_assert_hook(nullptr), -1);
    EXPECT_EQ(dbg_register_assert_hook(heater_off), 0);
    EXPECT_EQ(dbg_register_assert_hook(motor_off), 0);
    // The hooks' output must come before the report, in order of registration. Two addresses of
    // eight digits follow at the end, one for each hook.
    EXPECT_EXIT(dbg_assert("x", "y", 1), ExitedWithCode(halt_status),
                AllOf(HasSubstr("<heater off><motor off>\r\n\rAssert: \"x\""),
                      ContainsRegex("System Halted\r\n\rThe following handlers have been "
                                    "called:\r\n\r[0-9a-f]{8}\r\n\r[0-9a-f]{8}\r\n\r\r\n\r")));
    // The same hooks must run when a fault, not an assertion, is the cause. They are still
    // registered, as the exit above happened in the child.
    EXPECT_EXIT(bus_read32(unused_address), ExitedWithCode(halt_status),
                HasSubstr("<heater off><motor off>\n\rR0=0x"));
}

TEST_F(Halt, survives_a_broken_hook)
{
    dbg_register_assert_hook(fail);
    // The inner assertion is the second halt, so it prints the warning and its own report. The
    // outer "x" never gets to report.
    EXPECT_HALT(dbg_assert("x", "y", 1),
                "\r\n\rWhoops (double faulted?) !!!\r\n\r\r\n\r\r\n\rAssert: \"a broken hook\"");
}

TEST_F(Halt, has_room_for_twenty_hooks)
{
    // Needs an empty table at the start. The twenty-first hook is refused until the table is
    // cleared.
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(dbg_register_assert_hook(heater_off), 0);
    EXPECT_EQ(dbg_register_assert_hook(heater_off), -1);
    dbg_clear_assert_hooks();
    EXPECT_EQ(dbg_register_assert_hook(heater_off), 0);
}

TEST_F(Halt, first_sends_the_rest_of_the_console)
{
    auto print_and_fail = [this] {
        dbg_set_output_mode(true, false);
        // Makes 300 zeros, long enough that the background thread is still sending when the
        // assertion fails.
        dbg_printf("<%0300d>\n", 0);
        board.run_for(10ms);  // a part of it is on its way
        DBG_ASSERT(false);
    };
    // Every zero must arrive exactly once across the change from thread to polling, and the line
    // end must have a single carriage return.
    EXPECT_HALT(print_and_fail(), "<" + std::string(300, '0') + ">\r\n\r\n\rAssert: ");
}

// --- backtraces

TEST_F(Halt, follows_the_frames)
{
    EXPECT_EXIT(dbg_assert("x", "y", 1), ExitedWithCode(halt_status),
                ContainsRegex("Stack Backtrace:(\r\n\r  SP:6[0-9a-f]{7} IP:[0-9a-f]{8} "
                              "RIP:[0-9a-f]{8})+"));
}

TEST_F(Halt, ends_a_backtrace_that_leads_nowhere)
{
    // Address 8 lies outside RAM, so it must be reported instead of followed.
    dbg_print_backtrace(reinterpret_cast<void *>(8), 0);
    board.run_for(10ms);
    EXPECT_EQ(board.take_console(),
              "\r\n\rStack Backtrace:\r\n\rFP has gone out of RAM range: 00000008");

    // Both words hold the array's own address, so each step leads back to the same frame and only
    // a limit on frames can end the walk.
    const void *circle[2] = {circle, circle};
    dbg_print_backtrace(circle, 0);
    board.run_for(10ms);
    std::string text = board.take_console();
    EXPECT_THAT(text, testing::EndsWith("\r\n\rReally? - bailing out"));
    std::size_t frames = 0;
    for (auto at = text.find("SP:"); at != text.npos; at = text.find("SP:", at + 1))
        ++frames;
    EXPECT_EQ(frames, 49u);  // after which it gives up
}

TEST_F(Halt, dumps_the_registers_of_an_exception)
{
    // A read is a data abort: DFAR must hold the address that was read, and the IFSR pair stays 0.
    // The closing text comes after the backtrace.
    EXPECT_EXIT(bus_read32(unused_address), ExitedWithCode(halt_status),
                ContainsRegex("\n\rR0=0x[0-9A-F]{8}\n\rR1=.*\n\rR15=0x[0-9A-F]{8}\n\r"
                              "\n\rDFSR=0x00000008\n\rDFAR=0x50000000\n\rIFSR=0x00000000"
                              "\n\rIFAR=0x00000000\n\r\n\rbacktrace:\n\r0x[0-9A-F]{8} "
                              "\\(exception\\)(\n\r0x[0-9A-F]{8})+\n\r\n\r\\*\\*\\*abort isr"));
}

}  // namespace
