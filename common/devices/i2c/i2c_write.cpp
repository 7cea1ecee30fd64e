// i2c_write.cpp: short writes fit the FIFO at once, longer ones are fed by interrupt.
//
// While a memory stores what it got, it doesn't acknowledge its address. So bytes that weren't
// acknowledged are sent again, and a write ends when the memory answers.
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/delay/delay_usec.h"
#include "common/devices/i2c/i2c_controller.h"
#include "common/devices/interrupt/irq.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t poll_usec = 10;
constexpr int most_polls_of_short_write = 100;
constexpr std::uint32_t long_write_poll_usec = 100;
constexpr int most_polls_of_long_write = 300;
constexpr int most_polls_of_question = 10'000;
constexpr int max_retries = 1000;
constexpr std::uint32_t retry_usec = 200;
constexpr std::uint32_t write_cycle_ticks = 2;

struct write_t {
    const i2c_handle_t &i2c;
    i2c_place place;
    const std::uint8_t *Src;
    std::uint32_t length;
    delay_usec_timer_t *Timer;  // for long writes; short ones busy-wait
};

// What the FIFO hasn't taken yet.
struct {
    const std::uint8_t *next = nullptr;
    std::uint32_t left = 0;
} unsent;

void fill_fifo()
{
    while (unsent.left > 0 && (i2c_read_register(IC_STATUS) & status_has_room)) {
        --unsent.left;
        i2c_write_register(IC_DATA_CMD, *unsent.next++ | (unsent.left == 0 ? cmd_stop : 0));
    }
}

void i2c_isr(std::uint32_t)
{
    if (i2c_read_register(IC_INTR_STAT) & int_transmit_empty)
        fill_fifo();
    if (unsent.left == 0)
        irq_disable(i2c_interrupt());
}

bool send_rest_by_interrupt(delay_usec_timer_t *Timer)
{
    irq_attach_handler(i2c_interrupt(), irq_any_slot, i2c_isr, 0);
    i2c_write_register(IC_INTR_MASK, int_transmit_empty);
    irq_enable(i2c_interrupt());
    bool is_free = false;
    for (int polls = most_polls_of_long_write; polls > 0 && !is_free; --polls) {
        delay_usec(Timer, long_write_poll_usec);
        is_free = unsent.left == 0 && !(i2c_read_register(IC_STATUS) & status_active);
    }
    i2c_write_register(IC_INTR_MASK, 0);
    irq_disable(i2c_interrupt());
    irq_detach_handler(i2c_interrupt());
    return is_free;
}

// Returns false when the bus stays busy.
bool send(const write_t &wanted)
{
    i2c_begin(wanted.i2c, wanted.place);
    unsent = {wanted.Src, wanted.length};
    {
        irq_guard masked;  // the FIFO must not run empty, which could end the transfer
        i2c_send_place(wanted.i2c, wanted.place);
        fill_fifo();
    }
    if (wanted.length > i2c_fifo_bytes)
        return send_rest_by_interrupt(wanted.Timer);
    return i2c_await(IC_STATUS, status_active, 0, poll_usec, most_polls_of_short_write);
}

bool was_acknowledged()
{
    return i2c_read_register(IC_TX_ABRT_SOURCE) == 0;
}

template <typename Transfer>
bool repeat_until_acknowledged(delay_usec_timer_t *Timer, Transfer transfer)
{
    for (int attempts = 0; attempts <= max_retries; ++attempts) {
        if (!transfer())
            return false;
        if (was_acknowledged())
            return true;
        delay_usec(Timer, retry_usec);
    }
    LOG_LINE(devices_log_id, LOG_ERR, "ERROR, write timed out\n");
    return false;
}

// Waits until the memory has stored the bytes: asks it with its memory address until it answers.
// Without an address, and after a short write that cmd_stop has ended, the time of a write cycle
// passes instead.
bool await_write_cycle(const write_t &wanted)
{
    if (!wanted.place || (send_stop && wanted.length <= i2c_fifo_bytes)) {
        tx_thread_sleep(write_cycle_ticks);
        return true;
    }
    return repeat_until_acknowledged(wanted.Timer, [&] {
        i2c_begin(wanted.i2c, wanted.place);
        i2c_send_place(wanted.i2c, wanted.place, cmd_stop);
        return i2c_await(IC_STATUS, status_active, 0, poll_usec, most_polls_of_question);
    });
}

int write(i2c_handle_t *i2c, const void *Src, i2c_place place, std::uint32_t length)
{
    DBG_ASSERT(Src != NULL);
    DBG_ASSERT(i2c != NULL);
    if (length == 0)
        return 0;
    delay_usec_timer_t *Timer = nullptr;
    if (length > i2c_fifo_bytes) {
        Timer = delay_usec_timer_create();
        DBG_ASSERT(Timer != NULL);
    }
    bool done;
    {
        mutex_guard guard{i2cMutex};
        write_t wanted = {*i2c, place, static_cast<const std::uint8_t *>(Src), length, Timer};
        done = repeat_until_acknowledged(Timer, [&] { return send(wanted); }) &&
               await_write_cycle(wanted);
    }
    delay_usec_timer_destroy(Timer);
    if (!done)
        LOG_LINE(devices_log_id, LOG_ERR, "ERROR, exiting Write with bad status 0x%X\n\r", -1);
    return done ? static_cast<int>(length) : -1;
}

}  // namespace

int i2c_write_addr(i2c_handle_t *i2c, const void *Src, std::uint64_t address, std::uint32_t length)
{
    return write(i2c, Src, static_cast<std::uint32_t>(address), length);
}

int i2c_write(i2c_handle_t *i2c, const void *Src, std::uint32_t length)
{
    return write(i2c, Src, {}, length);
}
