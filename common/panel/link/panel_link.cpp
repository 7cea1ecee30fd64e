/*
 * Keeps a copy of what the display and the lamps should show, and has one thread bring the
 * controller up to date. Callers change the copy under `pnl.lock`, mark it due and signal;
 * spi_task() wakes, reads a key if the controller asks, and sends what is due. Code 254 marks the
 * whole copy as due, which restores a controller that has restarted. The bus has a guard of its
 * own, held while an answer is read. panel_link_init() creates events and locks before the
 * interrupt and the thread that use them.
 */
#include "common/panel/link/panel_link.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/status/panel_notices.h"
#include "common/panel/lamps/panel_lamps.h"
#include "common/panel/link/key_input.h"
#include "common/panel/link/panel_bus.h"
#include "kits/kernel/guards.h"

namespace {

enum link_event : std::uint32_t {
    key_arrived = 1,
    something_to_send = 2,
};

constexpr std::uint8_t code_restarted = 254;  // the controller is blank, and dark
constexpr std::uint32_t pass_ticks = 4;       // what changes meanwhile is sent once

constexpr std::size_t line_header_size = panel_header_size + 3;
// Where a question, which is a header and a check byte, is answered: whether it is accepted, and
// then the bytes that it asks for.
constexpr std::size_t answer_place = panel_header_size + 1;
constexpr std::size_t version_size = panel_version_size - 1;

struct shown_line {
    panel_line_pixels pixels = {};
    bool is_due = false;
};

struct {
    tx_event_flags events;
    tx_thread thread;
    tx_mutex lock;  // of what is to be sent
    std::array<shown_line, panel_line_count> lines;
    panel_lamp_states lamps;
    bool lamps_are_due = false;
    bool asks_version = false;
    bool is_stopped = false;
    char version[panel_version_size] = "";
} pnl;

// Also called from the pin's interrupt. Signals that come before the thread wakes merge into one
// pass, which is enough because the due flags and the pin's level say what to do.
void signal(std::uint32_t event)
{
    tx_event_flags_set(pnl.events, event, TX_OR);
}

// --- frames

// Cells of eight columns follow each other, each with its upper and then its lower eight rows.
void append_cells(std::uint8_t *to, const panel_line_pixels &pixels)
{
    // Column 8, for instance, takes bytes 8 to 15 of the upper page and then 136 to 143, which lie
    // below them.
    for (unsigned column = 0; column < panel_page_size; column += panel_cell_width) {
        to = std::copy_n(&pixels[column], panel_cell_width, to);
        to = std::copy_n(&pixels[panel_page_size + column], panel_cell_width, to);
    }
}

bool send_line(unsigned line, const panel_line_pixels &pixels)
{
    constexpr std::size_t check_place = line_header_size + panel_line_size;
    // The 3 bytes around the page and 256 of pixels make 259, sent as 0x01, 0x03. With the header,
    // the check byte and the place for the answer the frame has 264 bytes, just
    // panel_longest_frame.
    constexpr std::size_t length = check_place - panel_header_size;
    std::uint8_t first_page = static_cast<std::uint8_t>(2 * line);
    // What the bytes around the page mean is the controller's secret.
    std::array<std::uint8_t, check_place + 2> frame = {
        panel_draws_line, length >> 8, length & 0xFF, 0x00, first_page, 0x10};
    append_cells(&frame[line_header_size], pixels);
    frame[check_place] = panel_check_byte({frame.data(), check_place});
    return !panel_bus_deliver("LCD", frame, check_place + 1).empty();
}

bool send_lamps(const panel_lamp_states &lamps)
{
    constexpr std::size_t check_place = panel_header_size + panel_lamp_count;
    std::array<std::uint8_t, check_place + 2> frame = {panel_sets_lamps, 0x00, panel_lamp_count};
    std::ranges::copy(lamps, &frame[panel_header_size]);
    frame[check_place] = panel_check_byte({frame.data(), check_place});
    return !panel_bus_deliver("LED", frame, check_place + 1).empty();
}

bool is_version(std::span<const std::uint8_t> text)
{
    return text[1] == '.' && text[3] == '.' && text[5] == '.';
}

void read_version()
{
    static constexpr std::uint8_t frame[answer_place + 1 + version_size] = {
        panel_tells_version, 0x00, version_size, panel_tells_version ^ version_size};
    // Held until the answer has been copied, since another exchange would overwrite it.
    panel_bus_guard guard;
    std::span<const std::uint8_t> received = panel_bus_deliver("Version", frame, answer_place);
    if (received.empty() || !is_version(received.subspan(answer_place + 1))) {
        LOG_LINE(panel_log_id, LOG_ERR, "get panel version failed\n");
        return;
    }
    std::memcpy(pnl.version, &received[answer_place + 1], version_size);
    LOG_LINE(panel_log_id, LOG_NOTICE, " PNL FW:%s\n", pnl.version);
}

std::uint8_t read_key()
{
    constexpr std::uint8_t key_size = 1;
    static constexpr std::uint8_t frame[answer_place + 1 + key_size] = {
        panel_tells_key, 0x00, key_size, panel_tells_key ^ key_size};
    panel_bus_guard guard;
    std::span<const std::uint8_t> received = panel_bus_deliver("KEY", frame, answer_place);
    // 0 is KEY_NONE, which key_input_take() ignores, so a failed read passes as no key.
    return received.empty() ? 0 : received[answer_place + 1];
}

// --- the thread

void send_all_again()
{
    mutex_guard guard{pnl.lock};
    // This only marks. serve() polls the key before it sends, so the lines and lamps go out in the
    // same pass.
    for (shown_line &line : pnl.lines)
        line.is_due = true;
    pnl.lamps_are_due = true;
}

void poll_key()
{
    std::uint8_t code = read_key();
    if (code == code_restarted)
        send_all_again();
    else
        key_input_take(code);
}

// Returns nothing when it isn't due.
template <typename State>
std::optional<State> take_due(const State &state, bool &is_due)
{
    // State and flag are taken together, and the lock is released before the slow transfer. A
    // change that comes during the transfer sets the flag again and so isn't lost.
    mutex_guard guard{pnl.lock};
    if (!is_due)
        return std::nullopt;
    is_due = false;
    return state;
}

void send_due_lines()
{
    for (unsigned i = 0; i < panel_line_count; ++i) {
        shown_line &line = pnl.lines[i];
        const std::optional pixels = take_due(line.pixels, line.is_due);
        // What the controller rejects goes out again once it reports its reset.
        if (pixels && !send_line(i, *pixels))
            line.is_due = true;
    }
}

void send_due_lamps()
{
    const std::optional lamps = take_due(pnl.lamps, pnl.lamps_are_due);
    if (lamps && !send_lamps(*lamps))
        pnl.lamps_are_due = true;
}

void serve()
{
    // The pin's level decides, not the event, so a pass begun for something to send fetches a
    // waiting key, too.
    if (panel_asks_for_attention())
        poll_key();
    // Cleared before the question, so a failed read isn't repeated until someone asks again.
    if (std::exchange(pnl.asks_version, false))
        read_version();
    send_due_lines();
    send_due_lamps();
}

void spi_task(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        std::uint32_t events;
        tx_event_flags_get(pnl.events, key_arrived | something_to_send, TX_OR_CLEAR, &events,
                           TX_WAIT_FOREVER);
        if (pnl.is_stopped)
            LOG_LINE(panel_log_id, LOG_NOTICE, "FW upgrading,key ignore\n");
        else
            serve();
        tx_thread_sleep(pass_ticks);
    }
}

}  // namespace

void panel_link_init()
{
    // Lamps and lines start as a restarted controller shows them, dark and blank, and aren't due:
    // a first call with these states sends nothing.
    pnl.lamps.fill(lamp_off);
    tx_event_flags_create(pnl.events, "pnl_EventFlags");
    tx_mutex_create(pnl.lock, "panel frames", true);
    key_input_init();
    panel_bus_init([] { signal(key_arrived); });
    threads_start(pnl.thread, "ui_pnl_spi_task", spi_task);
    signal(key_arrived);  // the pin may be low since before the interrupt was attached
}

void panel_link_show(unsigned line, const panel_line_pixels &pixels)
{
    {
        mutex_guard guard{pnl.lock};
        // Compared with the last state asked for, sent or not; a line that is still due stays so.
        // `line` must be below panel_line_count.
        if (pnl.lines[line].pixels == pixels)
            return;
        pnl.lines[line] = {pixels, true};
    }
    signal(something_to_send);
}

void panel_link_light(const panel_lamp_states &states)
{
    {
        mutex_guard guard{pnl.lock};
        if (pnl.lamps == states)
            return;
        pnl.lamps = states;
        pnl.lamps_are_due = true;
    }
    signal(something_to_send);
}

void panel_version_request()
{
    pnl.asks_version = true;
    signal(something_to_send);
}

const char *panel_fw_version_text()
{
    return pnl.version;
}

void ui_get_panel_fw_version(char (&version)[panel_version_size])
{
    std::memcpy(version, pnl.version, sizeof version);
}

void panel_link_stop_for_upgrade()
{
    pnl.is_stopped = true;
}

bool panel_link_is_stopped()
{
    return pnl.is_stopped;
}

void panel_link_show_direct(const panel_line_pixels &top, const panel_line_pixels &bottom)
{
    // These also wake the thread. Whoever takes the due flag first sends the line, so it goes out
    // once; a line that is unchanged and not due isn't sent.
    panel_link_show(0, top);
    panel_link_show(1, bottom);
    panel_bus_guard guard;
    send_due_lines();
}
