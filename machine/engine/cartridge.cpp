/*
 * Answers on the bus for the cartridge's chip, and swaps cartridges by rewriting its cells. On the
 * bus start() and write() set the position and collect data, stop() starts the write time, and
 * store() then changes the cells and calls when_written_. fit() and remove() cancel such a write
 * and clear was_read_, so data for the old cartridge doesn't reach the next one.
 */
#include "machine/engine/cartridge.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr unsigned bus_address = 0x28;
constexpr nanoseconds write_time = 1ms;

constexpr std::size_t yield_place = 0x0C;
constexpr std::size_t digest_place = 0x10;
constexpr std::size_t counters_place = 0x20;
constexpr std::size_t chip_size = cartridge::size - 1;
// Lies just past the chip's own bytes. Positions wrap at chip_size, so the bus can't reach it.
constexpr std::size_t fitted_place = chip_size;

constexpr char model_name[] = "BT-3000";
constexpr std::uint32_t yield_pages = 3000;
// The signature of the cartridge that comes with a new printer.
constexpr cartridge::digest first_digest{0x97, 0xCF, 0xD7, 0xF0, 0x08, 0xF4, 0x88, 0xF1,
                                         0x4C, 0x31, 0xE8, 0x41, 0x4F, 0x68, 0x7F, 0x55};

constexpr std::uint32_t toner_units_per_page = 10'000;
constexpr std::uint32_t all_toner = yield_pages * toner_units_per_page;
constexpr unsigned low_percent = 10;

void put_number(std::span<std::byte> place, std::uint32_t value)
{
    // Highest byte first: 3000 is stored as 00 00 0B B8.
    for (unsigned i = 0; i < sizeof value; ++i)
        place[i] = static_cast<std::byte>(value >> (24 - 8 * i));
}

std::uint32_t get_number(std::span<const std::byte> place)
{
    std::uint32_t value = 0;
    for (std::byte byte : place.first(sizeof value))
        value = value << 8 | std::to_integer<std::uint32_t>(byte);
    return value;
}

}  // namespace

cartridge::cartridge(stored_bytes &cells, std::function<void()> when_written)
    : cells_{cells}, when_written_{std::move(when_written)}
{
    set_signer([](auto) { return first_digest; });
    // 0xFF means never set up, 0 removed and 1 fitted, so a cartridge that was taken out isn't
    // replaced here. The signer must be set before, since fit() signs.
    if (cells_.get()[fitted_place] == erased_byte)
        fit(kind::fresh);
}

void cartridge::fit(kind which)
{
    remove();
    std::array<std::byte, size> content{};
    std::memcpy(content.data(), model_name, sizeof model_name);
    put_number(std::span{content}.subspan(yield_place), yield_pages);
    // The signature covers the bytes before digest_place, so the name and the yield must be in
    // place by now.
    if (which != kind::foreign)
        std::memcpy(&content[digest_place], sign(content).data(), sizeof(digest));
    // A low cartridge has used 90 percent, 27,000,000 units, and percent_left() then gives 10,
    // which is_low() still counts as low.
    unsigned percent_used = which == kind::empty ? 100 : which == kind::low ? 100 - low_percent : 0;
    put_number(std::span{content}.subspan(counters_place), all_toner / 100 * percent_used);
    content[fitted_place] = std::byte{1};
    cells_.change(0, content);
}

void cartridge::remove()
{
    written_.cancel();
    received_.clear();
    was_read_ = false;
    cells_.change(fitted_place, std::array{std::byte{0}});
}

bool cartridge::is_fitted() const
{
    return cells_.get()[fitted_place] != std::byte{0};
}

bool cartridge::is_foreign() const
{
    return std::memcmp(&cells_.get()[digest_place], sign(cells_.get()).data(), sizeof(digest)) != 0;
}

cartridge::digest cartridge::sign(std::span<const std::byte> chip) const
{
    return signer_({reinterpret_cast<const std::uint8_t *>(chip.data()), digest_place});
}

unsigned cartridge::percent_left() const
{
    // The limit keeps the result from falling below 0 when the counter holds more than all_toner.
    // The division rounds down, so 0 comes only when everything is used.
    std::uint32_t used = std::min(get_number(cells_.get().subspan(counters_place)), all_toner);
    return 100 - used / (all_toner / 100);
}

bool cartridge::is_low() const
{
    return percent_left() <= low_percent;
}

bool cartridge::has(unsigned address) const
{
    return address == bus_address;
}

bool cartridge::start(unsigned, bool reading)
{
    // Refusing while a write is pending also keeps position_ and received_ unchanged for store().
    if (!is_fitted() || written_.pending())
        return false;
    received_.clear();
    address_is_due_ = !reading;
    was_read_ = was_read_ || reading;
    return true;
}

bool cartridge::write(std::uint8_t byte)
{
    if (address_is_due_)
        position_ = byte % chip_size;
    else if (was_read_)
        received_.push_back(std::byte{byte});
    address_is_due_ = false;
    return true;
}

std::uint8_t cartridge::read()
{
    auto byte = std::to_integer<std::uint8_t>(cells_.get()[position_]);
    position_ = (position_ + 1) % chip_size;
    return byte;
}

void cartridge::stop()
{
    if (!received_.empty())
        written_.after(write_time);
}

void cartridge::store()
{
    // Refuses the write as a whole: 3 bytes at 0x2E would end at 0x31, past the chip's 0x30.
    if (position_ < counters_place || position_ + received_.size() > chip_size)
        return report_misuse("cartridge", "%zu bytes written at 0x%02zx aren't all counters",
                             received_.size(), position_);
    cells_.change(position_, received_);
    when_written_();
}

}  // namespace machine
