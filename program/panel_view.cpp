/*
 * Draws the panel over and over in a raw terminal and turns typed bytes into orders. Each round of
 * panel_view_run() fetches a picture with operator_desk_send(), shows it, waits briefly for input
 * and sends the orders that belong to it. The picture is also the test for the printer: when none
 * comes, the loop ends and the reason is printed.
 */
#include "program/panel_view.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <optional>
#include <poll.h>
#include <string_view>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include "program/operator_desk.h"
#include "program/options.h"

namespace {

constexpr int refresh_ms = 100;
constexpr unsigned short least_columns = 64, least_rows = 14;

// press() compares these with the start of the input. None is the start of another, so their order
// doesn't matter; a lone "\033" placed before the arrows would hide them.
constexpr struct {
    std::string_view typed;  // what the terminal sends for the key
    const char *order;
} keys[] = {
    {"\033[A", "tap up"}, {"\033[B", "tap down"}, {"\r", "tap ok"},   {"\033[D", "tap back"},
    {"\177", "tap back"}, {" ", "tap start"},     {"x", "tap stop"},  {"m", "tap menu"},
    {"c", "tap copy"},    {"i", "tap id"},        {"b", "tap bill"},  {"s", "tap scan"},
    {"w", "tap wifi"},    {"W", "tap wifi long"}, {"p", "tap power"},
};
constexpr char to_upper_left[] = "\033[H";
constexpr char erase_rest_of_line[] = "\033[K", erase_rest_of_screen[] = "\033[J";
constexpr char help[] = "arrows up/down   Enter ok   left back   Space start   x stop   m menu\n"
                        "c copy   i id copy   b bill copy   s scan   w wifi (W long)   p power   "
                        "q leave\n";

// Keys come at once and without an echo, until this ends.
class raw_terminal {
public:
    raw_terminal()
    {
        tcgetattr(STDIN_FILENO, &before_);
        termios raw = before_;
        // Raw mode also stops Ctrl-C from raising a signal, so it arrives as the byte "\003", and
        // stops "\n" from returning to the first column, so show() adds "\r".
        cfmakeraw(&raw);
        tcsetattr(STDIN_FILENO, TCSANOW, &raw);
        std::fputs("\033[?25l\033[2J", stdout);  // no cursor, an empty screen
    }
    ~raw_terminal()
    {
        tcsetattr(STDIN_FILENO, TCSANOW, &before_);
        std::fputs("\033[?25h\n", stdout);
        std::fflush(stdout);
    }
    // A copy would restore the modes while the original still needs raw ones.
    raw_terminal(const raw_terminal &) = delete;
    raw_terminal &operator=(const raw_terminal &) = delete;

private:
    termios before_;
};

void show(const std::string &picture)
{
    const bool sleeps = picture.find("sleep") != picture.npos;  // a lit lamp's name
    // Either way one line is added, so the help below keeps its place.
    const std::string text =
        picture + (sleeps ? "The printer sleeps, and p wakes it.\n" : "\n") + help;
    // The new picture is written over the old one, which flickers less than clearing the screen
    // first. Each line erases what a longer one left behind.
    std::string screen = to_upper_left;
    for (char each : text) {
        if (each == '\n')
            screen += std::string{erase_rest_of_line} + "\r\n";
        else
            screen += each;
    }
    screen += erase_rest_of_screen;  // no remains of a window that was narrow
    std::fputs(screen.c_str(), stdout);
    std::fflush(stdout);
}

// Waits a moment for a key, and returns the bytes that it sends, or none. Nothing at the terminal's
// end.
std::optional<std::string> read_typed()
{
    pollfd input{.fd = STDIN_FILENO, .events = POLLIN};
    // A time-out and a poll() interrupted by a signal both count as no key, and the panel is drawn
    // again.
    if (poll(&input, 1, refresh_ms) <= 0)
        return "";
    // One read may bring several keys, or the three bytes of an arrow.
    char typed[8];
    ssize_t length = read(STDIN_FILENO, typed, sizeof typed);
    if (length <= 0)
        return std::nullopt;
    return std::string(typed, length);
}

bool wants_to_leave(std::string_view typed)
{
    return typed == "q" || typed == "\003";  // Ctrl-C
}

// Sends an order for each key in turn: "\033[Ax" gives "tap up" and then "tap stop". At the first
// unknown byte the rest is dropped, so that Alt-b, "\033b", doesn't count as "b".
void press(const std::string &state_folder, std::string_view typed)
{
    while (!typed.empty()) {
        auto key = std::ranges::find_if(
            keys, [typed](const auto &each) { return typed.starts_with(each.typed); });
        if (key == std::end(keys))
            return;
        operator_desk_send(state_folder, key->order);
        typed.remove_prefix(key->typed.size());
    }
}

}  // namespace

int panel_view_run(const std::string &state_folder)
{
    if (!isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO)) {
        std::fputs("printer: --panel needs a terminal; for scripts there is --do panel\n", stderr);
        return usage_status;
    }
    winsize size = {};
    // A width of 0 means that the terminal doesn't know its size, and then it is accepted.
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col != 0 &&
        (size.ws_col < least_columns || size.ws_row < least_rows)) {
        std::fprintf(stderr, "printer: --panel needs a terminal of %u columns and %u rows\n",
                     unsigned{least_columns}, unsigned{least_rows});
        return usage_status;
    }
    {
        // The inner block ends before the reason is printed, so that it appears in a terminal with
        // its old modes.
        raw_terminal terminal;
        while (auto picture = operator_desk_send(state_folder, "panel braille")) {
            show(picture->text);
            std::optional<std::string> typed = read_typed();
            if (!typed || wants_to_leave(*typed))
                return 0;
            press(state_folder, *typed);
        }
    }
    return operator_desk_explain_silence(state_folder);
}
