// spi_flash.h: a serial NOR flash of 8 MiB.
//
// Writing turns ones to zeros, within a page of 256 bytes; only an erase, of a block of 64 KiB or
// of the whole chip, brings ones back. While it does either, the chip answers nothing but its
// status.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "machine/core/clock.h"
#include "machine/devices/spi_device.h"
#include "machine/devices/stored_bytes.h"

namespace machine {

// What chips of two sizes answer to the question who they are: maker, type, capacity, and more.
constexpr std::initializer_list<std::uint8_t> flash_of_1_mib = {0x20, 0x20, 0x14, 0, 0};
constexpr std::initializer_list<std::uint8_t> flash_of_8_mib = {0xC2, 0x20, 0x17, 0, 0};

class spi_flash : public spi_device {
public:
    static constexpr std::size_t size = 8 * 1024 * 1024;

    explicit spi_flash(stored_bytes &cells) : cells_{cells} {}

    // Such as flash_of_1_mib. It doesn't change the size of the cells.
    void set_identification(std::vector<std::uint8_t> bytes) { identification_ = std::move(bytes); }
    // From now on the chip stays busy for ever after a write or an erase.
    void wear_out() { worn_out_ = true; }

    void select() override;
    std::uint16_t exchange(std::uint16_t frame) override;
    void deselect() override;

private:
    std::size_t address() const;
    std::uint8_t answer() const;
    void carry_out();
    bool may_change();
    // Stays busy for `duration`, and puts `value` at `offset` then.
    void begin(nanoseconds duration, std::size_t offset, std::vector<std::byte> value);
    void program();
    void finish();

    stored_bytes &cells_;
    std::vector<std::uint8_t> identification_ = flash_of_8_mib;
    bool worn_out_ = false;

    std::size_t count_ = 0;  // the bytes since the chip was selected
    // The first of them: command and address, and all data of a page program.
    std::vector<std::uint8_t> received_;
    std::uint8_t status_ = 0;

    // The change that is under way.
    std::size_t offset_ = 0;
    std::vector<std::byte> value_;
    event done_{[this] { finish(); }};
};

}  // namespace machine
