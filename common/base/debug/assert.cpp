#include "common/base/debug/assert.h"

#include <cstring>

#include "common/base/debug/backtrace.h"
#include "common/base/debug/console.h"
#include "common/base/debug/halt.h"
#include "common/base/version/version.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr const char *exception_names[8] = {
    "0 : Reset (or NULL() dereference function call!)",
    "1 : Undefined instruction",
    "2 : Software interrupt (SWI)",
    "3 : Prefetch Abort (PC=LR-4)",
    "4 : Data Abort (PC=LR-8)",
    "5 : Reserved",
    "6 : Interrupt",
    "7 : Fast Interrupt",
};

void print_thread()
{
    if (!dbg_in_thread_context()) {
        dbg_polled_puts("\n\rISR (or timer thread)");
        return;
    }
    const tx_thread *thread = tx_thread_identify();
    dbg_polled_puts("\n\rThread: ");
    dbg_polled_puts(thread && thread->name ? thread->name : "(unknown)");
}

// Prints the failing thread, the firmware version and a backtrace, and halts.
[[noreturn]] void dbg_report_context()
{
    print_thread();
    dbg_polled_puts("\n\rFW Version: ");
    dbg_polled_puts(fw_version_string);
    dbg_polled_puts("\n\rFW Build String: ");
    dbg_polled_puts(fw_build_string);
    dbg_print_backtrace(cpu_current_frame(), bus_address(dbg_report_context));
    dbg_polled_puts("\n\r\n\r\n\r\n\r");
    dbg_halt();
}

}  // namespace

void dbg_assert(const char *expression, const char *file, int line)
{
    dbg_assert_value(expression, file, line, 0);
}

void dbg_assert_value(const char *expression, const char *file, int line, std::uint32_t value,
                      const char *tested)
{
    dbg_run_assert_hooks();
    dbg_polled_puts("\n\rAssert: \"");
    dbg_polled_puts(expression);
    dbg_polled_puts("\" file:");
    dbg_polled_puts(file);
    dbg_polled_puts(" line:");
    dbg_polled_print_num(line);
    dbg_polled_puts("\n\rValue : ");
    dbg_polled_print_hex(value);
    if (tested && std::strcmp(tested, expression) != 0) {
        dbg_polled_puts("\n\rCondition: ");
        dbg_polled_puts(tested);
    }
    dbg_report_context();
}

void dbg_report_exception(unsigned exception, std::uint32_t link_register)
{
    dbg_run_assert_hooks();
    dbg_polled_puts("\n\rException: ");
    dbg_polled_puts(exception_names[exception % 8]);
    dbg_polled_puts(" : LR=");
    dbg_polled_print_hex(link_register);
    dbg_report_context();
}
