// i2c_master.h: a DesignWare I2C controller, and the bus that it drives.
//
// Bytes take the time that the clock counts give them.
#pragma once

#include <bitset>
#include <cstdint>
#include <deque>
#include <vector>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/devices/i2c_device.h"
#include "machine/soc/dma_request.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class i2c_master : public device {
public:
    // The later version ends a transfer where the firmware says so, the earlier one when it has
    // nothing more to send.
    static constexpr std::uint32_t version_1_08 = 0x3130382A;
    static constexpr std::uint32_t version_1_15 = 0x3131352A;

    i2c_master(interrupt_line interrupt, dma_request receive, dma_request transmit)
        : interrupt_{interrupt}, receive_dma_{receive}, transmit_dma_{transmit}
    {
    }

    void set_version(std::uint32_t version) { version_ = version; }

    void connect(i2c_device &added) { devices_.push_back(&added); }
    void disconnect_all() { devices_.clear(); }
    // A broken device holds the clock line, and no transfer ends.
    void hold_clock() { clock_held_ = true; }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    nanoseconds byte_time() const;
    void take_command(std::uint32_t command);
    void begin_next();
    // Whether the address goes before the current command's byte: at the start of a transfer, and
    // where it changes between reading and writing.
    bool sends_address() const;
    void carry_out();
    // Returns false when no device acknowledges the address.
    bool start(bool reading);
    void stop();
    void abort(std::uint32_t source);
    void enable(bool on);
    std::uint32_t raw_interrupts() const;
    std::uint32_t status() const;
    std::uint32_t take_received();
    void update() const;

    interrupt_line interrupt_;
    dma_request receive_dma_;
    dma_request transmit_dma_;
    std::uint32_t version_ = version_1_15;

    std::vector<i2c_device *> devices_;
    bool clock_held_ = false;
    std::bitset<1024> missed_;        // addresses where the firmware found nobody
    i2c_device *talks_to_ = nullptr;  // between start and stop
    bool reading_ = false;

    std::deque<std::uint32_t> commands_;
    std::deque<std::uint8_t> received_;
    std::uint32_t current_ = 0;  // the command whose byte is on the bus
    event byte_done_{[this] { carry_out(); }};

    // Registers, with what they hold after a reset.
    bool enabled_ = false;
    std::uint32_t control_ = 0x65;
    std::uint32_t target_ = 0;
    std::uint32_t interrupt_mask_ = 0x8FF;
    std::uint32_t transmit_threshold_ = 0;
    std::uint32_t dma_control_ = 0;
    std::uint32_t abort_source_ = 0;
    // How long the clock is high and low, at standard speed and at fast speed.
    std::uint32_t clock_counts_[4] = {400, 470, 60, 130};
};

}  // namespace machine
