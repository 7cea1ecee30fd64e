// uart.h: a DesignWare UART, and the far end of its serial line.
//
// Bytes take the time that the baud rate gives them. RTS and CTS connect both ends: bytes wait at
// the far end while the printer's FIFO is full, and none is lost.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string_view>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class uart : public device {
public:
    explicit uart(interrupt_line interrupt) : interrupt_{interrupt} {}

    // --- the far end

    // Has `receiver` called with each byte that the printer sends.
    void connect(std::function<void(std::uint8_t)> receiver) { receiver_ = std::move(receiver); }
    // Sends bytes to the printer.
    void send(std::string_view bytes);
    // How many of them the firmware hasn't read yet.
    std::size_t unread() const { return waiting_.size() + received_.size(); }
    // Has all that the printer is still sending arrive at once.
    void finish_sending();

    // --- the printer's end

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    nanoseconds byte_time() const;
    std::uint32_t interrupt_id() const;
    std::uint32_t line_status() const;
    std::uint32_t status() const;
    std::uint32_t take_received();
    void transmit(std::uint8_t byte);
    void byte_sent();
    void byte_arrived();
    void expect_next_byte();
    void time_out();
    void update();

    interrupt_line interrupt_;
    std::function<void(std::uint8_t)> receiver_ = [](std::uint8_t) {};

    std::deque<std::uint8_t> waiting_;   // at the far end
    std::deque<std::uint8_t> received_;  // in the receive FIFO
    std::deque<std::uint8_t> sending_;   // in the transmit FIFO, the byte on the line first

    event sent_{[this] { byte_sent(); }};
    event arrival_{[this] { byte_arrived(); }};
    event silence_{[this] { time_out(); }};
    bool timed_out_ = false;  // bytes have lain in the FIFO for a while

    // The boot loader leaves the line at 115200 baud, 8 data bits, no parity, one stop bit.
    std::uint32_t divisor_ = 13;
    std::uint32_t line_control_ = 3;
    std::uint32_t interrupts_enabled_ = 0;
    std::uint32_t fifo_control_ = 0;
    std::uint32_t modem_control_ = 0;
};

}  // namespace machine
