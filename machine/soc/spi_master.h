// spi_master.h: a DesignWare synchronous serial interface as SPI master.
#pragma once

#include <array>
#include <cstdint>
#include <deque>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/devices/spi_device.h"
#include "machine/soc/dma_request.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class spi_master : public device {
public:
    spi_master(interrupt_line interrupt, dma_request receive, dma_request transmit)
        : interrupt_{interrupt}, receive_dma_{receive}, transmit_dma_{transmit}
    {
    }

    // `slave` is the number of its bit in the slave-select register, 0 to 15.
    void connect(unsigned slave, spi_device &added) { devices_[slave] = &added; }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    void select(std::uint32_t slaves);
    void enable(bool on);
    void transmit(std::uint32_t frame);
    void begin_next();
    void exchange();
    std::uint16_t ask_device(std::uint16_t frame);
    std::uint32_t take_received();
    std::uint32_t raw_interrupts() const;
    std::uint32_t status() const;
    void update() const;

    interrupt_line interrupt_;
    dma_request receive_dma_;
    dma_request transmit_dma_;
    std::array<spi_device *, 16> devices_ = {};
    spi_device *selected_ = nullptr;
    bool missing_device_reported_ = false;

    std::deque<std::uint16_t> sending_;
    std::deque<std::uint16_t> received_;
    event exchanged_{[this] { exchange(); }};

    // Registers, with what they hold after a reset.
    bool enabled_ = false;
    bool overflowed_ = false;
    std::uint32_t control_ = 7;  // frames of 8 bits
    std::uint32_t slaves_ = 0;
    std::uint32_t divisor_ = 0;
    std::uint32_t transmit_threshold_ = 0;
    std::uint32_t interrupt_mask_ = 0x3F;
    std::uint32_t dma_control_ = 0;
};

}  // namespace machine
