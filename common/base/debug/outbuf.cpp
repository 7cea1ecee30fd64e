#include "common/base/debug/outbuf.h"

#include "common/base/debug/console.h"
#include "common/base/debug/console_line.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "kits/kernel/guards.h"

constexpr std::uint32_t receiver_head = 0x3456DE23;
constexpr std::uint32_t receiver_tail = 0xEA65E2C2;
constexpr std::uint32_t removed_head = 0xCBA921DC;
constexpr std::uint32_t removed_tail = 0x159A1D3D;

// The cookies at both ends show whether the record was overwritten.
struct dbg_output_receiver_t {
    std::uint32_t head_cookie;
    dbg_output_callback callback;
    void *user_data;
    dbg_output_receiver_t *next;
    std::uint32_t tail_cookie;

    bool intact() const { return head_cookie == receiver_head && tail_cookie == receiver_tail; }
};

namespace {

constexpr unsigned ring_size = 8192;
constexpr unsigned block_size = 512;
constexpr unsigned usual_priority = 30;

constexpr std::uint32_t data_queued = 1;
constexpr std::uint32_t ring_drained = 2;

constexpr char dropped_text[] = "\033[30;41mCHARS DROPPED\033[0m\n\r";

struct {
    char ring[ring_size];
    unsigned head;  // the slot last written
    unsigned tail;  // the slot last read
    bool overflow;
    bool bypass;
    bool output_switched_on;

    char block[block_size];
    const char *in_flight;  // what the UART hasn't taken yet of a block
    std::uint32_t in_flight_length;

    tx_event_flags flags;
    tx_mutex lock;
    tx_thread thread;
    unsigned waiting;  // threads that want the ring drained

    tx_mutex receivers_lock;
    dbg_output_receiver_t *receivers;
} out;

bool is_printed(char ch)
{
    return ch >= ' ' || ch == '\b' || ch == '\t' || ch == '\n';
}

void queue_character(char ch)
{
    unsigned slot = (out.head + 1) % ring_size;
    if (slot == out.tail) {
        out.overflow = true;
        return;
    }
    out.ring[slot] = ch;
    out.head = slot;
}

char take_character()
{
    out.tail = (out.tail + 1) % ring_size;
    return out.ring[out.tail];
}

// Moves text from the ring to the block, with a carriage return before each line feed. Returns its
// length. `overflown` becomes true when this has emptied a ring that had dropped characters.
std::uint32_t fill_block(bool &overflown)
{
    irq_guard masked;
    std::uint32_t length = 0;
    while (out.head != out.tail && length < block_size - 2) {
        char ch = take_character();
        if (ch == '\n')
            out.block[length++] = '\r';
        out.block[length++] = ch;
    }
    overflown = out.overflow && out.head == out.tail;
    if (overflown)
        out.overflow = false;
    if (length == 0)
        tx_event_flags_set(out.flags, ring_drained, TX_OR);
    return length;
}

void tell_receivers(const char *data, std::uint32_t length)
{
    mutex_guard guard{out.receivers_lock};
    for (auto *receiver = out.receivers; receiver;) {
        auto *next = receiver->next;
        if (receiver->intact() && receiver->callback)
            receiver->callback(data, length, receiver->user_data);
        else
            dbg_outbuf_remove_receiver(receiver);
        receiver = next;
    }
}

// Hands the UART one character at a time, so that a halt can send exactly the rest.
void dbg_outbuf_write(const char *data, std::uint32_t length)
{
    out.in_flight = data;
    out.in_flight_length = length;
    for (; out.in_flight_length > 0; ++out.in_flight, --out.in_flight_length)
        dbg_line_write(out.in_flight, 1);
    tell_receivers(data, length);
}

void dbg_outbuf_thread(std::uintptr_t)
{
    out.bypass = !out.output_switched_on;
    for (;;) {
        std::uint32_t flags;
        tx_event_flags_get(out.flags, data_queued, TX_OR_CLEAR, &flags, TX_WAIT_FOREVER);
        bool overflown;
        std::uint32_t length = fill_block(overflown);
        if (length > 0) {
            // There may be more behind this block.
            tx_event_flags_set(out.flags, data_queued, TX_OR);
            dbg_outbuf_write(out.block, length);
        }
        if (overflown)
            dbg_outbuf_write(dropped_text, sizeof dropped_text - 1);
    }
}

}  // namespace

void dbg_outbuf_init()
{
    out.head = out.tail = 0;
    tx_mutex_create(out.lock, "dbg_outbuf_mutex", true);
    tx_mutex_create(out.receivers_lock, "DbgRcvr", true);
    tx_event_flags_create(out.flags, "SerialOut");
    tx_event_flags_set(out.flags, ring_drained, TX_OR);
    threads_start(out.thread, "SerialOut", dbg_outbuf_thread,
                  {.priority = usual_priority, .time_slice = 0});
}

void dbg_outbuf_put(std::string_view text)
{
    if (out.bypass)
        return;
    irq_guard masked;
    for (char ch : text)
        if (is_printed(ch))
            queue_character(ch);
    // Usually an earlier text has set the flag already.
    if (out.flags.flags != data_queued) {
        tx_event_flags_set(out.flags, ~ring_drained, TX_AND);
        tx_event_flags_set(out.flags, data_queued, TX_OR);
    }
}

void dbg_outbuf_putc(char ch)
{
    dbg_outbuf_put({&ch, 1});
}

void dbg_outbuf_lock()
{
    if (dbg_in_thread_context())
        tx_mutex_get(out.lock, TX_WAIT_FOREVER);
}

void dbg_outbuf_unlock()
{
    if (dbg_in_thread_context())
        tx_mutex_put(out.lock);
}

void dbg_outbuf_sync()
{
    const tx_thread *caller = tx_thread_identify();
    if (!dbg_in_thread_context() || !caller || caller == &out.thread)
        return;
    // The output thread inherits the priority of the most urgent thread that waits for it.
    ++out.waiting;
    if (caller->priority < out.thread.own_priority)
        tx_thread_priority_change(out.thread, caller->priority, nullptr);
    std::uint32_t flags;
    tx_event_flags_get(out.flags, ring_drained, TX_OR, &flags, TX_WAIT_FOREVER);
    if (--out.waiting == 0)
        tx_thread_priority_change(out.thread, usual_priority, nullptr);
}

bool dbg_outbuf_is_drained()
{
    return out.head == out.tail && out.in_flight_length == 0 && !out.overflow;
}

void dbg_outbuf_bypass_on()
{
    out.bypass = true;
}

void dbg_outbuf_bypass_off()
{
    out.bypass = false;
}

void dbg_uart_output_enable()
{
    out.output_switched_on = true;
    dbg_outbuf_bypass_off();
}

void dbg_uart_output_disable()
{
    out.output_switched_on = false;
    dbg_outbuf_bypass_on();
}

char dbg_outbuf_next_char()
{
    while (out.bypass && out.in_flight_length > 0) {
        --out.in_flight_length;
        if (char ch = *out.in_flight++)
            return ch;
    }
    while (out.head != out.tail)
        if (char ch = take_character())
            return ch;
    return 0;
}

dbg_output_receiver_t *dbg_outbuf_add_receiver(dbg_output_callback callback, void *user_data)
{
    if (!callback)
        return nullptr;
    auto *receiver = new (mem_system)
        dbg_output_receiver_t{receiver_head, callback, user_data, nullptr, receiver_tail};
    if (!receiver)
        return nullptr;
    mutex_guard guard{out.receivers_lock};
    receiver->next = out.receivers;
    out.receivers = receiver;
    return receiver;
}

void dbg_outbuf_remove_receiver(dbg_output_receiver_t *receiver)
{
    {
        mutex_guard guard{out.receivers_lock};
        auto **link = &out.receivers;
        while (*link && *link != receiver)
            link = &(*link)->next;
        if (*link)
            *link = receiver->next;
    }
    if (!receiver || !receiver->intact())
        return;
    receiver->head_cookie = removed_head;
    receiver->tail_cookie = removed_tail;
    mem_delete(receiver);
}

void dbg_outbuf_replay(dbg_output_callback callback, void *user_data)
{
    if (!callback)
        return;
    unsigned oldest = out.head + 1;
    for (unsigned i = 0; i < ring_size; ++i) {
        char ch = out.ring[(oldest + i) % ring_size];
        if (ch != '\0')
            callback(&ch, 1, user_data);
    }
}
