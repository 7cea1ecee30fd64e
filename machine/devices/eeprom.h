// eeprom.h: a serial EEPROM with pages of 16 bytes.
//
// Memory addresses have two bytes; or one, and then the bits above it are in the bus address. While
// the EEPROM writes a page it doesn't answer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "machine/core/clock.h"
#include "machine/devices/i2c_device.h"
#include "machine/devices/stored_bytes.h"

namespace machine {

class eeprom : public i2c_device {
public:
    static constexpr std::size_t size = 2048;

    explicit eeprom(stored_bytes &cells) : cells_{cells} {}

    // How many bytes a memory address has: 1, as at first, or 2.
    void set_address_bytes(unsigned count) { address_bytes_ = count; }

    bool has(unsigned address) const override;
    bool start(unsigned address, bool reading) override;
    bool write(std::uint8_t byte) override;
    std::uint8_t read() override;
    void stop() override;

private:
    void store();

    stored_bytes &cells_;
    unsigned address_bytes_ = 1;
    unsigned address_bytes_due_ = 0;
    std::size_t position_ = 0;
    std::vector<std::byte> received_;  // what the next write cycle stores
    event written_{[this] { store(); }};
};

}  // namespace machine
