// serial_in.cpp: reads what is typed on the console, lets the user edit the line, and runs it.
#include <string>
#include <utility>

#include "common/base/debug/console.h"
#include "common/base/debug/console_line.h"
#include "common/base/debug/console_parts.h"
#include "common/base/debug/history.h"
#include "common/base/debug/outbuf.h"
#include "common/base/shell/context.h"
#include "common/base/threads/threads.h"

namespace {

constexpr std::uint32_t stack_size = 16384;
constexpr unsigned priority = 29;
constexpr std::uint32_t read_ticks = 100;
constexpr std::size_t most_typed_ahead = 4096;

constexpr char prompt[] = "\nCMD==> ";
constexpr char rub_out[] = "\b \b";

constexpr char ctrl_c = 3;
constexpr char backspace = 8;
constexpr char ctrl_u = 21;
constexpr char escape = 27;
constexpr char del = 127;

enum class escape_state { none, escape_seen, bracket_seen };

struct {
    tx_thread thread;
    cmd_context_t *context;
    std::string typed;  // read from the UART, and not handled yet
    bool interrupted;   // Ctrl-C was typed while this line runs
    bool working;       // on bytes that were read

    char line[256];
    std::size_t length;
    escape_state escape;
    unsigned history_index;  // 0: none shown yet
} input;

void dbg_serial_cmd_output(void *, const char *data, std::uint32_t length)
{
    dbg_outbuf_lock();
    dbg_outbuf_put({data, length});
    dbg_outbuf_unlock();
    dbg_outbuf_sync();
}

// --- editing

void remove_last()
{
    if (input.length == 0)
        return;
    input.line[--input.length] = '\0';
    dbg_outbuf_put(rub_out);
}

void remove_line()
{
    while (input.length > 0)
        remove_last();
}

void append(char ch)
{
    if (input.length + 1 == sizeof input.line)
        return;
    input.line[input.length++] = ch;
    input.line[input.length] = '\0';
    dbg_outbuf_putc(ch);
}

void show_history(unsigned index)
{
    remove_line();
    for (char ch : std::string_view{dbg_history_get(index)})
        append(ch);
}

void follow_arrow(char direction)
{
    switch (direction) {
    case 'A':  // up
        if (input.history_index < dbg_history_size - 1 && dbg_history_get(input.history_index))
            show_history(input.history_index++);
        break;
    // The index is one past the line that "up" has shown, so the first "down" shows it again.
    case 'B':  // down
        if (input.history_index > 0)
            show_history(--input.history_index);
        break;
    case 'D':  // left
        remove_last();
        break;
    }
}

// --- running

// Returns whether keys came within the time.
bool read_keys(std::uint32_t ticks)
{
    char received[256];
    std::uint32_t count = dbg_line_read(received, sizeof received, ticks);
    input.typed.append(received, count);
    return count > 0;
}

// Called again and again while a line runs, which ends when this returns true. Keys that are typed
// ahead are kept; Ctrl-C discards those before it.
bool poll_for_ctrl_c()
{
    while (input.typed.size() < most_typed_ahead && read_keys(TX_NO_WAIT)) {
    }
    if (std::size_t at = input.typed.find(ctrl_c); at != std::string::npos) {
        input.typed.erase(0, at + 1);
        input.interrupted = true;
    }
    return input.interrupted;
}

void run_line()
{
    if (input.length > 0) {
        dbg_outbuf_put("\n");
        input.interrupted = false;
        cmd_context_exec(input.context, input.line, dbg_serial_cmd_output, nullptr);
        dbg_history_add(input.line, input.length);
        input.length = 0;
        input.line[0] = '\0';
    }
    input.history_index = 0;
    dbg_outbuf_put(prompt);
}

void handle(char ch)
{
    auto state = std::exchange(input.escape, escape_state::none);
    if (state == escape_state::bracket_seen) {
        // Numbers come first: Delete is "3~", and Ctrl with an arrow "1;5D".
        if ((ch >= '0' && ch <= '9') || ch == ';')
            input.escape = state;
        else
            follow_arrow(ch);
        return;
    }
    switch (ch) {
    case escape:
        input.escape = escape_state::escape_seen;
        break;
    case '\r':
    case '\n':
        run_line();
        break;
    case backspace:
    case del:
        remove_last();
        break;
    case ctrl_u:
    case ctrl_c:
        remove_line();
        input.history_index = 0;
        break;
    default:
        if (ch == '[' && state == escape_state::escape_seen)
            input.escape = escape_state::bracket_seen;
        else if (ch >= ' ')
            append(ch);
        break;
    }
}

void dbg_serial_in_thread(std::uintptr_t)
{
    for (;;) {
        input.working = false;
        if (!read_keys(read_ticks)) {
            tx_thread_sleep(1);  // leaves the core to others even if reading fails at once
            continue;
        }
        input.working = true;
        while (!input.typed.empty()) {
            char key = input.typed.front();
            input.typed.erase(0, 1);
            handle(key);
        }
    }
}

}  // namespace

void dbg_serial_in_start()
{
    input.context = cmd_context_create("Serial", cmd_serial_user, poll_for_ctrl_c);
    constexpr std::uintptr_t no_argument = 0;
    constexpr std::uint32_t no_time_slice = 0;
    constexpr bool auto_start = false;
    threads_create(input.thread, "SerialIn", dbg_serial_in_thread, no_argument, stack_size,
                   priority, priority, no_time_slice, auto_start);
}

// An idle thread waits in the UART's queue for keys, or for dbg_serial_in_resume().
bool dbg_serial_in_is_idle()
{
    return !input.working &&
           (input.thread.state == TX_QUEUE_SUSP || input.thread.state == TX_SUSPENDED);
}

void dbg_serial_in_resume()
{
    tx_thread_resume(input.thread);
}

void dbg_serial_in_suspend()
{
    tx_thread_suspend(input.thread);
}
