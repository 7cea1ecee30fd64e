#include "program/terminal.h"

#include <atomic>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <poll.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>
#include <thread>
#include <unistd.h>

#include "kits/kernel/outside.h"
#include "machine/core/core.h"
#include "program/operator_desk.h"
#include "program/power_switch.h"

namespace {

using namespace std::chrono_literals;

constexpr char end_key = 0x1D;  // Ctrl-]
constexpr char delete_key = 0x7F;
constexpr char escape_key = 0x1B;
constexpr char cancel_key = 0x03, clear_key = 0x15;  // Ctrl-C and Ctrl-U empty the firmware's line
constexpr char order_key = '!';
constexpr char erase_line[] = "\r\x1B[K";
constexpr std::size_t longest_piece = 4096;
constexpr int output_failure_status = 1;
constexpr int off_patience_ms = 5000;       // with a reader, when the printer is switched off
constexpr int report_patience_ms = 60'000;  // when it is reset or has halted
constexpr int largest_pipe = 1024 * 1024;   // that Linux gives to everybody
constexpr std::size_t most_held = 1024 * 1024;
constexpr std::string_view missing_text = "\n(Text is missing here, since nobody read it.)\n";

struct {
    machine::uart *line = nullptr;
    bool is_raw = false;
    std::atomic<bool> is_lent_to_others = false;
    termios before;
    termios raw;
    std::string open_line;  // what was shown since the last line feed, usually the prompt
    std::string prompt;     // the open line in which the user began to type an order
    bool script_is_mid_line = false;
    std::string held;  // output that has found no room yet, and perhaps a note that more is missing
    bool waits_for_room = false;
} terminal;

// A shell lends the terminal to one job at a time. Who is in the background when the user logs out
// stays there, and goes on.
bool is_in_background()
{
    if (const pid_t foreground = tcgetpgrp(STDIN_FILENO); foreground >= 0)
        terminal.is_lent_to_others = foreground != getpgrp();
    return terminal.is_lent_to_others;
}

// Does nothing in the background, where setting the modes would stop the program.
void set_modes(const termios &modes)
{
    if (!is_in_background())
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

void catch_stop();

// Some shells keep the modes in which a program stops. Without a shell, raise() returns at once.
void on_stop(int)
{
    set_modes(terminal.before);
    std::raise(SIGTSTP);
    catch_stop();
    set_modes(terminal.raw);
}

// Catches the next Ctrl-Z alone, so that the handler itself can stop the program.
void catch_stop()
{
    struct sigaction action = {};
    action.sa_handler = on_stop;
    action.sa_flags = SA_RESTART | SA_ONSTACK | SA_RESETHAND | SA_NODEFER;
    sigaction(SIGTSTP, &action, nullptr);
}

// Every key goes to the firmware, except Ctrl-] and Ctrl-Z.
void set_raw()
{
    terminal.raw = terminal.before;
    cfmakeraw(&terminal.raw);
    terminal.raw.c_oflag |= OPOST;  // what is shown has ordinary lines
    terminal.raw.c_lflag |= ISIG;
    terminal.raw.c_cc[VINTR] = terminal.raw.c_cc[VQUIT] = _POSIX_VDISABLE;
    std::signal(SIGCONT, on_continue);
    std::signal(SIGTTIN, SIG_IGN);  // reading fails instead
    if (std::signal(SIGTSTP, SIG_IGN) != SIG_IGN)
        catch_stop();
    terminal.is_raw = true;
    set_modes(terminal.raw);
    std::fputs("Ctrl-] switches the printer off.\n", stderr);
}

// A negative patience has no end.
bool output_has_room(int patience_ms)
{
    pollfd output{.fd = STDOUT_FILENO, .events = POLLOUT, .revents = 0};
    int ready;
    do
        ready = poll(&output, 1, patience_ms);
    while (ready < 0 && errno == EINTR);
    return ready > 0;
}

void write_out(char byte)
{
    static const bool is_of_session = tcgetpgrp(STDOUT_FILENO) >= 0;
    if (std::putchar(byte) != EOF)
        return;
    // Once the session's terminal is closed, nothing more is shown, not even after a reset. A
    // test's own terminal ends the program, as a closed pipe does.
    if (errno == EIO && is_of_session && std::freopen("/dev/null", "w", stdout))
        return;
    std::fprintf(stderr, "printer: can't write the output: %s\n", std::strerror(errno));
    abandon_program(output_failure_status);
}

// Writes what there is room for, and the rest when there is room again.
void write_held(int patience_ms)
{
    std::size_t written = 0;
    while (written < terminal.held.size() && output_has_room(patience_ms))
        write_out(terminal.held[written++]);
    terminal.held.erase(0, written);
    if (terminal.held.empty() || terminal.waits_for_room)
        return;
    terminal.waits_for_room = true;
    std::thread{[] {
        output_has_room(-1);
        machine::post([] {
            terminal.waits_for_room = false;
            write_held(0);
        });
    }}.detach();
}

// A test may read the output late or never, and a terminal may hang. That must not stop the
// printer, so text without room is held.
void put(std::string_view text)
{
    if (terminal.held.size() < most_held)
        terminal.held += text;
    else if (!terminal.held.ends_with(missing_text))
        terminal.held += missing_text;
    write_held(0);
}

// The serial line ends lines with CR LF; the terminal gets only the line feed.
void show(std::uint8_t byte)
{
    if (byte == '\r')
        return;
    if (byte == '\n')
        terminal.open_line.clear();
    else if (terminal.open_line.size() < longest_piece)
        terminal.open_line += static_cast<char>(byte);
    const char shown = static_cast<char>(byte);
    put({&shown, 1});
}

void show_text(std::string_view text)
{
    for (char byte : text)
        show(static_cast<std::uint8_t>(byte));
}

// --- keys. A host thread waits for them; the line and the screen belong to the board.

void echo(std::string text)
{
    machine::post([text] { show_text(text); });
}

bool is_enter(char key)
{
    return key == '\r' || key == '\n';
}

bool is_delete(char key)
{
    return key == '\b' || key == delete_key;
}

// Names of files may have letters outside ASCII, which take several bytes in UTF-8.
bool is_text(char key)
{
    return std::isprint(static_cast<unsigned char>(key)) || !isascii(key);
}

void erase_last_letter(std::string &line)
{
    while ((line.back() & 0xC0) == 0x80)  // not the letter's first byte
        line.pop_back();
    line.pop_back();
}

// Waits for a key. Returns nothing for Ctrl-], and when the terminal was closed. In the background
// there are no keys.
std::optional<char> read_key()
{
    char key;
    while (read(STDIN_FILENO, &key, 1) != 1) {
        if (!isatty(STDIN_FILENO))
            return std::nullopt;
        do
            std::this_thread::sleep_for(100ms);
        while (is_in_background());
        set_modes(terminal.raw);
    }
    return key != end_key ? std::optional{key} : std::nullopt;
}

// Reads the rest of a line that began with "!". Returns false when read_key() has given nothing.
bool read_order()
{
    std::string line{order_key};
    machine::post([] { terminal.prompt = terminal.open_line; });
    echo(line);
    while (!line.empty()) {
        std::optional<char> key = read_key();
        if (!key)
            return false;
        if (is_enter(*key))
            break;
        if (is_delete(*key)) {
            erase_last_letter(line);
            echo("\b \b");
        } else if (is_text(*key)) {
            line += *key;
            echo({*key});
        }
    }
    if (line.empty())
        return true;
    machine::post([] { show_text("\n" + terminal.prompt); });
    // In a thread of its own, since an order may wait for long.
    std::thread{[order = line.substr(1)] {
        machine::post([text = operator_desk_carry_out(order).text] { terminal_show(text); });
    }}.detach();
    return true;
}

// Returns at Ctrl-], and when the terminal was closed.
void pass_keys_on()
{
    std::size_t length = 0;  // of the firmware's line
    while (std::optional<char> key = read_key()) {
        if (*key == order_key && length == 0) {
            if (!read_order())
                return;
            continue;
        }
        if (is_enter(*key) || *key == cancel_key || *key == clear_key) {
            length = 0;
        } else if (is_delete(*key)) {
            if (length > 0)
                --length;
        } else if (*key == escape_key) {
            length = longest_piece;  // an arrow may bring back a command, of at most this length
        } else if (std::isprint(static_cast<unsigned char>(*key))) {
            ++length;
        }
        machine::post([text = std::string{*key}] { terminal.line->send(text); });
    }
}

void read_keys()
{
    do {
        pass_keys_on();
        power_switch_press();
    } while (isatty(STDIN_FILENO));  // it was Ctrl-], and a second one may follow
}

void carry_out_script_order(const std::string &line)
{
    show_text(line);
    std::string text;
    outside_call([&] { text = operator_desk_carry_out(line.substr(1)).text; });
    terminal_show(text);
}

// Whether somebody types to the printer. A shell's background has the same terminal, and so has a
// test that keeps the output for itself; there, Ctrl-C ends the test.
bool has_user()
{
    const pid_t group = getpgrp(), foreground = tcgetpgrp(STDIN_FILENO);
    if (foreground < 0) {
        // The printer's session doesn't have this terminal. It can take one that was made for the
        // printer, but not one that belongs to the session of a test, or of whoever called su.
        const bool leads_session = getsid(0) == getpid();
        return !leads_session || ioctl(STDIN_FILENO, TIOCSCTTY, 0) == 0;
    }
    return group == foreground && (group == getpid() || isatty(STDOUT_FILENO));
}

}  // namespace

void terminal_show(std::string_view lines)
{
    if (lines.empty())
        return;
    // On a screen they take the place of the open line, which moves down. Elsewhere they follow it.
    bool is_screen = terminal.is_raw && isatty(STDOUT_FILENO) && !is_in_background();
    std::string open_line = terminal.open_line;
    if (is_screen)
        put(erase_line);
    else if (!open_line.empty())
        show('\n');
    show_text(lines);
    if (is_screen)
        show_text(open_line);
}

void connect_terminal(machine::uart &line)
{
    terminal.line = &line;
    std::setvbuf(stdout, nullptr, _IONBF, 0);
    fcntl(STDOUT_FILENO, F_SETPIPE_SZ, largest_pipe);  // the user of a pager reads late
    line.connect(show);
    if (tcgetattr(STDIN_FILENO, &terminal.before) != 0)
        return;
    if (!has_user()) {
        std::fputs("The printer reads no keys, since it runs in the background or for a program.\n",
                   stderr);
        return;
    }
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
    bool is_order = text[0] == order_key && !terminal.script_is_mid_line;
    terminal.script_is_mid_line = !text.ends_with('\n');
    if (is_order) {
        terminal.line->finish_sending();
        carry_out_script_order(text);
    } else {
        terminal.line->send(text);
    }
    return true;
}

bool terminal_input_is_read()
{
    return terminal.line->unread() == 0;
}

bool terminal_output_is_shown()
{
    terminal.line->finish_sending();
    return terminal.held.empty();
}

void disconnect_terminal(bool is_off)
{
    terminal.line->finish_sending();
    write_held(is_off ? off_patience_ms : report_patience_ms);
    give_back();
}

void end_program(int status)
{
    disconnect_terminal(status == 0);
    abandon_program(status);
}

void abandon_program(int status)
{
    give_back();
    std::quick_exit(status);  // the board is switched off, not taken apart
}
