#include "machine/soc/boot_spi.h"

namespace machine {
namespace {

enum bspi_register : std::uint32_t { control = 0x00, fifo = 0x20, status = 0x30 };

constexpr std::uint32_t busy = 0x100;

// Entries of the FIFO:
//
//     0x000          take a byte from the chip, which gets a 0
//     0x100 | byte   send the byte
//     0x200          select the first chip
//     above          release it, or select another one, which isn't there
constexpr std::uint32_t send_byte = 0x100;
constexpr std::uint32_t select_first = 0x200;

constexpr nanoseconds byte_time = 160ns;  // at 50 MHz

}  // namespace

std::uint32_t boot_spi::read(std::uint32_t offset)
{
    switch (offset) {
    case control:
        return control_;
    case status:
        return received_ | (now() < busy_until_ ? busy : 0);
    default:
        return 0;
    }
}

void boot_spi::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == control)
        control_ = value;
    if (offset == fifo)
        take_entry(value);
}

void boot_spi::take_entry(std::uint32_t entry)
{
    if (now() < busy_until_) {
        report_misuse("boot spi", "entry 0x%03x came while the controller was busy", entry);
        return;
    }
    if (entry >= select_first) {
        if (selected_)
            selected_->deselect();
        selected_ = entry == select_first ? chip_ : nullptr;
        if (selected_)
            selected_->select();
        return;
    }
    busy_until_ = now() + byte_time;
    std::uint32_t sent = entry & send_byte ? entry & 0xFF : 0;
    received_ = static_cast<std::uint8_t>(
        selected_ ? selected_->exchange(static_cast<std::uint16_t>(sent)) : spi_silence);
}

}  // namespace machine
