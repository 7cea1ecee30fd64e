#include "program/terminal.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <sys/stat.h>
#include <termios.h>
#include <thread>
#include <unistd.h>

#include "kits/kernel/outside.h"
#include "machine/core/core.h"
#include "program/power_switch.h"

namespace {

constexpr char end_key = 0x1D;  // Ctrl-]
constexpr std::size_t longest_piece = 4096;
constexpr int output_failure_status = 1;

struct {
    machine::uart *line = nullptr;
    bool is_raw = false;
    termios before;
    termios raw;
} terminal;

void set_modes(const termios &modes)
{
    tcsetattr(STDIN_FILENO, TCSADRAIN, &modes);
}

void give_back()
{
    if (terminal.is_raw)
        set_modes(terminal.before);
}

// A shell that stops the program with Ctrl-Z changes the terminal's modes meanwhile.
void on_continue(int)
{
    set_modes(terminal.raw);
}

// Every key is the firmware's, but for Ctrl-] and Ctrl-Z.
void set_raw()
{
    terminal.raw = terminal.before;
    cfmakeraw(&terminal.raw);
    terminal.raw.c_oflag |= OPOST;  // what is shown has ordinary lines
    terminal.raw.c_lflag |= ISIG;
    terminal.raw.c_cc[VINTR] = terminal.raw.c_cc[VQUIT] = _POSIX_VDISABLE;
    std::signal(SIGCONT, on_continue);
    terminal.is_raw = true;
    set_modes(terminal.raw);
    std::fputs("Ctrl-] switches the printer off.\n", stderr);
}

// The host's thread that waits for keys. The line belongs to the board, so the board sends them.
void read_keys()
{
    char buffer[256];
    for (ssize_t length; (length = read(STDIN_FILENO, buffer, sizeof buffer)) > 0;) {
        std::string text{buffer, static_cast<std::size_t>(length)};
        if (text.find(end_key) != std::string::npos)
            power_switch_press();
        else
            machine::post([text] { terminal.line->send(text); });
    }
    power_switch_press();  // the terminal was closed
}

// The line ends its lines as a teletype needs it; here a line feed does.
void show(std::uint8_t byte)
{
    if (byte == '\r' || std::putchar(byte) != EOF)
        return;
    std::fprintf(stderr, "printer: can't write the output: %s\n", std::strerror(errno));
    abandon_program(output_failure_status);
}

}  // namespace

void connect_terminal(machine::uart &line)
{
    terminal.line = &line;
    std::setvbuf(stdout, nullptr, _IONBF, 0);
    line.connect(show);
    if (tcgetattr(STDIN_FILENO, &terminal.before) != 0)
        return;
    set_raw();
    std::thread{read_keys}.detach();
}

bool terminal_is_script()
{
    struct stat input;
    return fstat(STDIN_FILENO, &input) == 0 && !S_ISCHR(input.st_mode) && !S_ISDIR(input.st_mode);
}

bool terminal_send_next_line()
{
    std::string text;
    outside_call([&] {
        char byte;
        while (!text.ends_with('\n') && text.size() < longest_piece &&
               read(STDIN_FILENO, &byte, 1) == 1)
            text += byte;
    });
    if (text.empty())
        return false;
    if (!text.ends_with('\n') && text.size() < longest_piece)
        text += '\n';  // the last line may lack it
    terminal.line->send(text);
    return true;
}

bool terminal_is_read()
{
    return terminal.line->unread() == 0;
}

void disconnect_terminal()
{
    terminal.line->finish_sending();
    give_back();
}

void end_program(int status)
{
    terminal.line->finish_sending();
    abandon_program(status);
}

void abandon_program(int status)
{
    give_back();
    std::_Exit(status);  // the board is switched off, not taken apart
}
