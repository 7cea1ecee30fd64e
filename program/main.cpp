// main.cpp: switches the printer on.
#include <unistd.h>

#include "common/base/debug/console.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "program/options.h"
#include "program/terminal.h"

namespace {

constexpr std::uint32_t ram_size = 128 * 1024 * 1024;
constexpr int halt_status = 3;

// Types a script's lines, each when the one before it is answered. This thread has the least urgent
// priority: when it runs, the firmware has nothing else to do.
void run_script(std::uintptr_t)
{
    do {
        while (!terminal_is_read() || !dbg_console_is_idle())
            tx_thread_sleep(1);
    } while (terminal_send_next_line());
    SysShutdown();
    end_program(0);
}

// What the panel's service keys do on the machine.
void open_console()
{
    static tx_thread script;
    dbg_serial_in_resume();
    if (terminal_is_script())
        tx_thread_create(script, "script", run_script, 0, 0, TX_PRIORITIES - 1, TX_PRIORITIES - 1,
                         0, true);
}

const char *running_thread_name()
{
    const tx_thread *thread = tx_thread_identify();
    return thread ? thread->name : nullptr;
}

}  // namespace

int main(int argc, char **argv)
{
    options chosen = read_options(argc, argv);

    machine::fit_ram(ram_size);
    machine::context core;
    machine::catch_host_faults();
    machine::watch_for_long_steps(running_thread_name);
    static machine::board board{chosen.state};
    // A reset starts the program again, with what the printer keeps when it is off.
    board.on_reset([argv] {
        disconnect_terminal();
        execv("/proc/self/exe", argv);
    });
    machine::set_halt_action([chosen] {
        if (chosen.exit_on_halt)
            end_program(halt_status);
    });

    pwr_mgr_set_off_callback([] { end_program(0); });

    machine::set_pace(machine::pace::wall);
    if (!chosen.quiet) {
        dbg_uart_output_enable();
        board.serial(0).send("\n");  // the firmware answers an empty line with its prompt
    }
    connect_terminal(board.serial(0));
    firmware_start(chosen.quiet ? nullptr : open_console);
}
