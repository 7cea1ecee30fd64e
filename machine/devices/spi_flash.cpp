/*
 * Plays the chip one frame at a time: exchange() collects the command and its address and answers
 * meanwhile, but a command that changes something waits for deselect(). Then carry_out() checks it
 * and gives the change to begin(), which sets the busy bit and starts a timer, and finish() puts
 * the new bytes into the cells when the timer fires. Until then the cells hold the old bytes.
 */
#include "machine/devices/spi_flash.h"

#include <algorithm>

#include "machine/core/bus.h"

namespace machine {
namespace {

enum flash_command : std::uint8_t {
    write_status = 0x01,
    page_program = 0x02,
    write_disable = 0x04,
    read_status = 0x05,
    write_enable = 0x06,
    fast_read = 0x0B,
    read_identification = 0x9F,
    chip_erase = 0xC7,
    block_erase = 0xD8,
};

constexpr std::size_t address_end = 4;      // the command and three bytes
constexpr std::size_t fast_read_delay = 4;  // bytes between command and data: address and a pause
constexpr std::size_t page_size = 256;
constexpr std::size_t block_size = 0x10000;

// Bits of the status register.
constexpr std::uint8_t busy = 0x01;
constexpr std::uint8_t writable = 0x02;
constexpr std::uint8_t protection = 0x3C;  // any of these bits protects the whole chip

constexpr nanoseconds status_time = 1ms;
constexpr nanoseconds program_time = 700us;
constexpr nanoseconds block_erase_time = 25ms;
constexpr nanoseconds chip_erase_time = 50ms;

constexpr char device_name[] = "boot flash";

}  // namespace

std::size_t spi_flash::address() const
{
    // Needs all four bytes in received_, which the callers make sure of. An address beyond the
    // chip wraps: 0x800010 becomes 0x10.
    return (received_[1] << 16 | received_[2] << 8 | received_[3]) % size;
}

void spi_flash::select()
{
    count_ = 0;
    received_.clear();
}

std::uint16_t spi_flash::exchange(std::uint16_t frame)
{
    // Only a page program needs its data kept. For other commands count_ alone goes on, so a long
    // read doesn't fill memory.
    if (++count_ <= address_end || received_[0] == page_program)
        received_.push_back(static_cast<std::uint8_t>(frame));
    return count_ > 1 ? answer() : 0xFF;
}

// What the chip sends beside the byte that has just come.
std::uint8_t spi_flash::answer() const
{
    if (received_[0] == read_status)
        return status_;
    if (status_ & busy)
        return 0xFF;
    // The first data byte of a fast read is the sixth frame: count_ is 6, index is 4, and less the
    // delay of 4 that is the cell at address() itself.
    std::size_t index = count_ - 2;  // among the bytes after the command
    if (received_[0] == read_identification && index < identification_.size())
        return identification_[index];
    if (received_[0] == fast_read && index >= fast_read_delay)
        return std::to_integer<std::uint8_t>(
            cells_.get()[(address() + index - fast_read_delay) % size]);
    return 0xFF;
}

void spi_flash::deselect()
{
    if (received_.empty() || received_[0] == read_status)
        return;
    if (status_ & busy)
        report_misuse(device_name, "command 0x%02x came while the chip was busy", received_[0]);
    else
        carry_out();
}

void spi_flash::carry_out()
{
    switch (received_[0]) {
    case write_enable:
        status_ |= writable;
        break;
    case write_disable:
        status_ &= ~writable;
        break;
    case write_status:
        if (received_.size() > 1 && (status_ & writable)) {
            // The new protection bits count at once, while the busy and write-enable bits stay
            // until finish(). Writing 0xFF gives 0x3E here, 0x3F while busy and 0x3C at the end.
            status_ = (received_[1] & protection) | writable;
            begin(status_time, 0, {});
        }
        break;
    case page_program:
        if (received_.size() > address_end && may_change())
            program();
        break;
    case block_erase:
        if (received_.size() == address_end && may_change())
            begin(block_erase_time, address() / block_size * block_size,
                  std::vector(block_size, erased_byte));
        break;
    case chip_erase:
        if (may_change())
            begin(chip_erase_time, 0, std::vector(size, erased_byte));
        break;
    }
}

bool spi_flash::may_change()
{
    if ((status_ & writable) && !(status_ & protection))
        return true;
    report_misuse(device_name, "command 0x%02x is refused: the chip is protected", received_[0]);
    return false;
}

// Bytes beyond the end of the page go to its beginning, and the last ones win.
void spi_flash::program()
{
    std::size_t page = address() / page_size * page_size;
    auto old = cells_.get().subspan(page, page_size);
    std::vector<std::byte> value{old.begin(), old.end()};
    bool needs_erase = false;
    for (std::size_t i = address_end; i < received_.size(); ++i) {
        // Three bytes sent to 0x0001FE go to 0xFE, 0xFF and 0x00 of the page at 0x100.
        std::size_t at = (address() + i - address_end) % page_size;
        std::byte wanted{received_[i]};
        // Combined with the old cell, not with value[at], so that a later byte for the same place
        // replaces the earlier one. An old 0xF0 and a wanted 0x3C give 0x30, which shows that an
        // erase was needed.
        value[at] = old[at] & wanted;
        if (value[at] != wanted)
            needs_erase = true;
    }
    if (needs_erase)
        report_misuse(device_name, "the page at 0x%06zx was written without an erase", page);
    if (received_.size() - address_end > page_size)
        report_misuse(device_name, "%zu bytes were written to the page at 0x%06zx",
                      received_.size() - address_end, page);
    begin(program_time, page, std::move(value));
}

void spi_flash::begin(nanoseconds duration, std::size_t offset, std::vector<std::byte> value)
{
    status_ |= busy;
    offset_ = offset;
    value_ = std::move(value);
    // Without the timer finish() never runs: the busy bit stays set and the cells keep their old
    // bytes.
    if (!worn_out_)
        done_.after(duration);
}

void spi_flash::finish()
{
    // Clears write-enable too, so every change needs a write_enable command of its own.
    status_ &= ~(busy | writable);
    if (!value_.empty())
        cells_.change(offset_, value_);
}

}  // namespace machine
