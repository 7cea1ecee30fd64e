#include "machine/devices/eeprom.h"

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr unsigned bus_address = 0x50;
constexpr unsigned memory_blocks = 8;  // of 256 bytes: what one address byte reaches
constexpr std::size_t page_size = 16;
constexpr nanoseconds write_time = 3ms;

}  // namespace

// A memory address of one byte gets three bits more from the bus address.
bool eeprom::has(unsigned address) const
{
    unsigned addresses = address_bytes_ == 1 ? memory_blocks : 1;
    return address >= bus_address && address < bus_address + addresses;
}

bool eeprom::start(unsigned address, bool reading)
{
    if (written_.pending())
        return false;
    received_.clear();
    if (!reading) {
        position_ = address - bus_address;  // write() appends the rest
        address_bytes_due_ = address_bytes_;
    }
    return true;
}

bool eeprom::write(std::uint8_t byte)
{
    if (address_bytes_due_ > 0) {
        --address_bytes_due_;
        position_ = (position_ << 8 | byte) % size;
        return true;
    }
    received_.push_back(std::byte{byte});
    return true;
}

std::uint8_t eeprom::read()
{
    auto byte = std::to_integer<std::uint8_t>(cells_.get()[position_]);
    position_ = (position_ + 1) % size;
    return byte;
}

void eeprom::stop()
{
    if (!received_.empty())
        written_.after(write_time);
}

// Bytes beyond the end of the page go to its beginning.
void eeprom::store()
{
    std::size_t page = position_ / page_size * page_size;
    if (position_ - page + received_.size() > page_size)
        report_misuse("eeprom", "%zu bytes written at 0x%03zx don't fit the page", received_.size(),
                      position_);
    auto old = cells_.get().subspan(page, page_size);
    std::vector<std::byte> value{old.begin(), old.end()};
    for (std::byte byte : received_)
        value[position_++ % page_size] = byte;
    position_ %= size;
    cells_.change(page, value);
}

}  // namespace machine
