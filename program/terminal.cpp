#include "program/terminal.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <termios.h>
#include <thread>
#include <unistd.h>

#include "machine/core/core.h"

namespace {

constexpr char end_key = 0x1D;  // Ctrl-]

struct {
    machine::uart *line = nullptr;
    bool input_ended = false;
    bool is_raw = false;
    termios before;
} terminal;

void set_raw()
{
    if (!isatty(STDIN_FILENO) || tcgetattr(STDIN_FILENO, &terminal.before) != 0)
        return;
    termios raw = terminal.before;
    cfmakeraw(&raw);
    raw.c_oflag |= OPOST;  // the program's own messages are ordinary lines
    tcsetattr(STDIN_FILENO, TCSANOW, &raw);
    terminal.is_raw = true;
    std::fputs("Ctrl-] switches the printer off.\r\n", stderr);
}

// The host's thread that waits for input. The line belongs to the board, so the board sends it.
void read_input()
{
    char buffer[4096];
    for (ssize_t length; (length = read(STDIN_FILENO, buffer, sizeof buffer)) > 0;) {
        std::string text{buffer, static_cast<std::size_t>(length)};
        machine::post([text] {
            if (terminal.is_raw && text.find(end_key) != std::string::npos)
                end_program(0);
            terminal.line->send(text);
        });
    }
    machine::interrupt([] { terminal.input_ended = true; });  // the core may sleep
}

}  // namespace

void connect_terminal(machine::uart &line)
{
    terminal.line = &line;
    set_raw();
    line.connect([](std::uint8_t byte) {
        std::putchar(byte);
        if (byte == '\n' || terminal.is_raw)
            std::fflush(stdout);
    });
    std::thread{read_input}.detach();
}

bool terminal_input_ended()
{
    return terminal.input_ended && terminal.line->unread() == 0;
}

void end_program(int status)
{
    terminal.line->finish_sending();
    if (terminal.is_raw)
        tcsetattr(STDIN_FILENO, TCSADRAIN, &terminal.before);
    std::fflush(nullptr);
    std::_Exit(status);  // the board is switched off, not taken apart
}
