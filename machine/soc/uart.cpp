/*
 * Carries bytes in both directions at the speed of the line, one event per byte. What send() is
 * given waits in waiting_, moves into received_ as arrival_ fires, and leaves when the data
 * register is read. Bytes written to that register queue in sending_ and reach receiver_ as sent_
 * fires. The interrupt line follows from the queues, the time-out and the registers, so code that
 * changes one of these has to reach update() afterwards.
 */
#include "machine/soc/uart.h"

namespace machine {
namespace {

constexpr std::size_t fifo_depth = 64;
constexpr nanoseconds clock_period = 40ns;  // 25 MHz
// Unread bytes are reported after so many byte times in which none came and none was read.
constexpr int silence_bytes = 4;

// While divisor_access is set, the first two registers are the divisor's low and high byte.
enum uart_register : std::uint32_t {
    data = 0x00,
    interrupt_enable = 0x04,
    interrupt_ident = 0x08,  // written: FIFO control
    line_control = 0x0C,
    modem_control = 0x10,
    line_status_register = 0x14,
    uart_status = 0x7C,
    transmit_level = 0x80,
    receive_level = 0x84,
};

// Bits of the line control.
constexpr std::uint32_t data_bits_beyond_5 = 0x03;
constexpr std::uint32_t two_stop_bits = 0x04;
constexpr std::uint32_t parity_on = 0x08;
constexpr std::uint32_t divisor_access = 0x80;

// Bits of the FIFO control.
constexpr std::uint32_t reset_receive_fifo = 2, reset_transmit_fifo = 4;

// Bits of the modem control.
constexpr std::uint32_t request_to_send = 2;

// Bits of the interrupt enable register.
constexpr std::uint32_t received_interrupt = 1, empty_interrupt = 2;

enum interrupt_cause : std::uint32_t {
    no_interrupt = 1,
    transmitter_is_empty = 2,
    data_received = 4,
    receiver_timed_out = 12,
};

constexpr std::uint32_t line_data_ready = 0x01;
constexpr std::uint32_t line_transmitter_empty = 0x60;  // its FIFO, and the line

constexpr std::uint32_t status_busy = 1u << 0;
constexpr std::uint32_t status_transmit_has_room = 1u << 1;
constexpr std::uint32_t status_transmit_is_empty = 1u << 2;
constexpr std::uint32_t status_received = 1u << 3;
constexpr std::uint32_t status_receive_is_full = 1u << 4;

// How many received bytes raise the interrupt, by bits 7 and 6 of the FIFO control.
constexpr std::size_t receive_triggers[] = {1, fifo_depth / 4, fifo_depth / 2, fifo_depth - 2};

}  // namespace

// With the starting values, divisor 13 and line control 3, a bit lasts 40 ns * 16 * 13 = 8.32 us.
// A byte has 1 start, 8 data and 1 stop bit, so it takes 83.2 us.
nanoseconds uart::byte_time() const
{
    unsigned data_bits = 5 + (line_control_ & data_bits_beyond_5);
    unsigned stop_bits = line_control_ & two_stop_bits ? 2 : 1;
    unsigned parity_bits = line_control_ & parity_on ? 1 : 0;
    return clock_period * 16 * divisor_ * (1 + data_bits + parity_bits + stop_bits);
}

void uart::send(std::string_view bytes)
{
    waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
    expect_next_byte();
}

void uart::finish_sending()
{
    while (!sending_.empty())
        byte_sent();
}

// Books at most one arrival, and none while RTS is off or the FIFO is full. As received_ grows
// only through such an arrival, it can't exceed 64 bytes. Whatever may lift one of these obstacles
// has to call this, or the bytes in waiting_ stay there.
void uart::expect_next_byte()
{
    bool may_send = (modem_control_ & request_to_send) && received_.size() < fifo_depth;
    if (may_send && !waiting_.empty() && !arrival_.pending())
        arrival_.after(byte_time());
}

void uart::byte_arrived()
{
    received_.push_back(waiting_.front());
    waiting_.pop_front();
    // Each arrival restarts the wait, so the time-out counts from the latest byte.
    silence_.after(silence_bytes * byte_time());
    expect_next_byte();
    update();
}

void uart::time_out()
{
    timed_out_ = true;
    update();
}

// An empty FIFO reads as 0 and changes nothing. Otherwise the read ends a time-out and starts a
// new wait for the bytes that remain. The caller has to call update().
std::uint32_t uart::take_received()
{
    if (received_.empty())
        return 0;
    std::uint8_t byte = received_.front();
    received_.pop_front();
    timed_out_ = false;
    silence_.cancel();
    if (!received_.empty())
        silence_.after(silence_bytes * byte_time());
    // A full FIFO had stopped the arrivals, and the freed place lets them go on.
    expect_next_byte();
    return byte;
}

void uart::transmit(std::uint8_t byte)
{
    // The byte on the line is still in sending_, so it counts among the 64.
    if (sending_.size() >= fifo_depth) {
        report_misuse("uart", "a byte was written to a full FIFO and is lost");
        return;
    }
    sending_.push_back(byte);
    if (!sent_.pending())
        sent_.after(byte_time());
}

// Runs when sent_ fires, or early from finish_sending(). sending_ mustn't be empty.
void uart::byte_sent()
{
    std::uint8_t byte = sending_.front();
    sending_.pop_front();
    // After an early call the event is still pending. Left so with an empty queue, it would later
    // take a byte that isn't there.
    sent_.cancel();
    if (!sending_.empty())
        sent_.after(byte_time());
    update();
    // The receiver comes last, when queue, event and interrupt line agree again, so it may call
    // send() from here.
    receiver_(byte);
}

void uart::update()
{
    interrupt_.set(interrupt_id() != no_interrupt);
}

// The first cause that holds wins: enough bytes, then the time-out, then an empty transmitter. A
// FIFO control of 0x80 selects entry 2, so 32 bytes are needed. Reading the register clears no
// cause: the empty transmitter is reported until a byte is written or its interrupt is disabled.
std::uint32_t uart::interrupt_id() const
{
    if (interrupts_enabled_ & received_interrupt) {
        if (received_.size() >= receive_triggers[fifo_control_ >> 6 & 3])
            return data_received;
        if (timed_out_)
            return receiver_timed_out;
    }
    if ((interrupts_enabled_ & empty_interrupt) && sending_.empty())
        return transmitter_is_empty;
    return no_interrupt;
}

std::uint32_t uart::line_status() const
{
    return (received_.empty() ? 0 : line_data_ready) |
           (sending_.empty() ? line_transmitter_empty : 0);
}

std::uint32_t uart::status() const
{
    return (sending_.empty() ? status_transmit_is_empty : status_busy) |
           (sending_.size() < fifo_depth ? status_transmit_has_room : 0) |
           (received_.empty() ? 0 : status_received) |
           (received_.size() < fifo_depth ? 0 : status_receive_is_full);
}

std::uint32_t uart::read(std::uint32_t offset)
{
    bool accesses_divisor = line_control_ & divisor_access;
    switch (offset) {
    case data: {
        std::uint32_t value = accesses_divisor ? divisor_ & 0xFF : take_received();
        // Taking a byte can end the cause of the interrupt.
        update();
        return value;
    }
    case interrupt_enable:
        return accesses_divisor ? divisor_ >> 8 : interrupts_enabled_;
    case interrupt_ident:
        return interrupt_id();
    case line_control:
        return line_control_;
    case modem_control:
        return modem_control_;
    case line_status_register:
        return line_status();
    case uart_status:
        return status();
    case transmit_level:
        return static_cast<std::uint32_t>(sending_.size());
    case receive_level:
        return static_cast<std::uint32_t>(received_.size());
    default:
        return 0;
    }
}

void uart::write(std::uint32_t offset, std::uint32_t value)
{
    bool accesses_divisor = line_control_ & divisor_access;
    switch (offset) {
    case data:
        if (accesses_divisor)
            divisor_ = (divisor_ & 0xFF00) | (value & 0xFF);
        else
            transmit(static_cast<std::uint8_t>(value));
        break;
    case interrupt_enable:
        if (accesses_divisor)
            divisor_ = (divisor_ & 0xFF) | (value & 0xFF) << 8;
        else
            interrupts_enabled_ = value;
        break;
    case interrupt_ident:
        fifo_control_ = value;
        if (value & reset_receive_fifo) {
            received_.clear();
            silence_.cancel();
            // Without this an empty FIFO would still report a time-out.
            timed_out_ = false;
            expect_next_byte();
        }
        if (value & reset_transmit_fifo) {
            sending_.clear();
            sent_.cancel();
        }
        break;
    case line_control:
        line_control_ = value;
        break;
    case modem_control:
        modem_control_ = value;
        expect_next_byte();
        break;
    }
    update();
}

}  // namespace machine
