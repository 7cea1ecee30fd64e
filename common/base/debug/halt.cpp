/*
 * Keeps a fixed table of hooks and takes the firmware through its last steps. A fatal path first
 * calls dbg_run_assert_hooks(), prints its own report, and may end in dbg_halt(), which lists the
 * hooks and stops the core. The count of halts decides how far a nested failure still gets.
 */
#include "common/base/debug/halt.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/debug/outbuf.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

namespace {

using halt_hook = void (*)();

struct {
    halt_hook hooks[20];
    unsigned halts;  // calls of dbg_run_assert_hooks(): a hook or the report may fail, too
} halt;

// Sends what the console's thread hasn't sent yet.
void dbg_drain_polled()
{
    dbg_outbuf_bypass_on();
    char previous = 0;
    // A NUL marks the end of the waiting text.
    while (char ch = dbg_outbuf_next_char()) {
        // The block that was being sent already has its carriage returns.
        if (previous == '\r')
            dbg_polled_putc(ch);
        else
            dbg_polled_putc_crlf(ch);
        previous = ch;
    }
}

}  // namespace

int dbg_register_assert_hook(void (*hook)())
{
    auto place = std::find(std::begin(halt.hooks), std::end(halt.hooks), nullptr);
    // Hooks fill the first free place and run in that order. A null hook or a full table gives -1.
    if (!hook || place == std::end(halt.hooks))
        return -1;
    *place = hook;
    return 0;
}

void dbg_clear_assert_hooks()
{
    std::fill(std::begin(halt.hooks), std::end(halt.hooks), nullptr);
    dbg_polled_puts("Debug Assert:clear_atassert done\r\n");
}

void dbg_run_assert_hooks()
{
    cpu_set_irq_masked(true);
    // Counted before the hooks run, so that a hook that fails comes back with 2 and isn't called
    // again.
    ++halt.halts;
    if (halt.halts == 1) {
        for (halt_hook hook : halt.hooks)
            if (hook)
                hook();
        dbg_drain_polled();
    } else if (halt.halts == 2) {
        dbg_polled_puts("\n\rWhoops (double faulted?) !!!\n\r\n\r");
    } else {
        cpu_stop();
    }
}

void dbg_halt()
{
    dbg_polled_puts("\n\rSystem Halted\n\r");
    dbg_polled_puts("The following handlers have been called:\n\r");
    for (halt_hook hook : halt.hooks) {
        if (!hook)
            continue;
        dbg_polled_print_hex(bus_address(hook));
        dbg_polled_puts("\n\r");
    }
    dbg_polled_puts("\n\r");
    cpu_stop();
}
