// main.cpp: switches the printer on, or talks to one that runs already (--do and --panel).
#include <csignal>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include "common/base/debug/console.h"
#include "common/base/shell/service_access.h"
#include "common/base/threads/threads.h"
#include "common/panel/screens/screen.h"
#include "common/print/toner/toner.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "kits/kernel/kernel.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/core.h"
#include "machine/core/entropy.h"
#include "machine/core/memory.h"
#include "machine/engine/print_engine.h"
#include "machine/engine/sheet_files.h"
#include "machine/operator/operator.h"
#include "machine/scanner/scan_mechanism.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "program/advice.h"
#include "program/kept_files.h"
#include "program/network.h"
#include "program/operator_desk.h"
#include "program/options.h"
#include "program/panel_view.h"
#include "program/ports_file.h"
#include "program/power_switch.h"
#include "program/terminal.h"
#include "program/usbip_server.h"
#include "program/wifi_module.h"

namespace {

constexpr int halt_status = 3;
constexpr unsigned console_line = 0;

options chosen;

// When the printer is switched off at the script's end, the output has to find its reader before.
bool is_last_line_answered()
{
    return terminal_input_is_read() && dbg_console_is_idle() &&
           (chosen.stay_on || terminal_output_is_shown());
}

// Types a script's lines, each when the one before it is answered. This thread has the least urgent
// priority: when it runs, the firmware has nothing else to do.
void run_script(std::uintptr_t)
{
    do {
        while (!is_last_line_answered())
            tx_thread_sleep(1);
    } while (terminal_send_next_line());
    if (!chosen.stay_on)
        power_switch_press();
}

// Has the firmware take commands from the console, as the panel's service keys do.
void open_console()
{
    static tx_thread script;
    dbg_serial_in_resume();
    if (terminal_is_script())
        // The kernel gives each thread a stack of at least 512 KiB.
        threads_start(script, "script", run_script,
                      {.stack_size = 0, .priority = TX_PRIORITIES - 1, .time_slice = 0});
}

void when_started()
{
    power_switch_start();
    usbip_server_announce();
    network_firmware_started();
    advice_start();
    if (!chosen.quiet)
        open_console();
}

machine::firmware_signs signs_of_firmware()
{
    return {
        .heeds_key = [](std::uint8_t code) { return panel_heeds(static_cast<panel_key>(code)); },
        .keeps_notice = panel_keeps_notice,
        .shows_work = panel_shows_work,
        .scans = [] { return scanman_get_state() > SMSTATE_IDLE; },
        .feels_feeder =
            [](bool has_paper, bool is_open) {
                return adf_get_paper_present() == has_paper && adf_get_cover_state() == is_open;
            },
    };
}

void set_up_engine_and_scanner(machine::board &board)
{
    static machine::sheet_files bin{chosen.sheets,
                                    [](const std::string &path) { terminal_show(path + "\n"); }};
    board.engine().connect(&bin);
    board.engine().set_speed(chosen.engine_speed);
    board.engine().set_cartridge_signer(toner_sign_cartridge);
    board.scanner().pace().set_speed(chosen.scanner_speed);
}

void set_up_operator(machine::board &board)
{
    board.person().signs = signs_of_firmware();
    operator_desk_open(board.person(), chosen.state);
}

// The printer's own files would take the place of those that were closed when it was started: it
// would read its commands from one, and write the console's output into another.
void open_standard_files()
{
    for (int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        if (fcntl(file, F_GETFD) < 0)
            open("/dev/null", O_RDWR);  // gets the lowest free number, which is this one
    }
}

const char *running_thread_name()
{
    const tx_thread *thread = tx_thread_identify();
    return thread ? thread->name : nullptr;
}

// A client's connection keeps a file open for a minute after its end, and Debian allows 1024.
void allow_more_files()
{
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace

int main(int argc, char **argv)
{
    open_standard_files();
    chosen = read_options(argc, argv);
    if (chosen.order)
        return operator_desk_send_and_print(chosen.state, *chosen.order);
    if (chosen.panel)
        return panel_view_run(chosen.state);

    claim_folders(chosen);
    allow_more_files();
    machine::fit_ram(product_ram_size);
    machine::use_host_entropy();
    machine::context core;
    machine::catch_host_faults();
    machine::watch_for_long_steps(running_thread_name);
    static machine::board board{chosen.state};
    // A reset starts the program again, with what the printer keeps when it is off.
    board.on_reset([argv] {
        disconnect_terminal();
        ports_file_remove(chosen.state);
        kept_files_prepare_restart();
        // The timer of machine::watch_for_long_steps() goes on, and would end a program that hasn't
        // called it yet.
        std::signal(SIGVTALRM, SIG_IGN);
        execv("/proc/self/exe", argv);
    });
    machine::set_halt_action([] {
        if (chosen.exit_on_halt)
            end_program(halt_status);
        power_switch_bypass_firmware();
    });

    usbip_server_start(board.usb());
    network_connect(board, chosen);
    wifi_module_fit(board, chosen);
    set_up_engine_and_scanner(board);
    set_up_operator(board);
    power_switch_catch_signals();
    service_access_set(chosen.service);

    machine::set_pace(machine::pace::wall);
    if (!chosen.quiet) {
        dbg_uart_output_enable();
        // The firmware answers an empty line with its prompt.
        board.serial(console_line).send("\n");
    }
    connect_terminal(board.serial(console_line));
    firmware_start(when_started);
}
