#include "machine/soc/gpio_bank.h"

namespace machine {
namespace {

enum gpio_register : std::uint32_t {
    data_in = 0x00,
    data_out = 0x04,
    direction = 0x08,
    interrupt_enable = 0x10,
    interrupt_clear = 0x14,
    interrupt_status = 0x18,
    output_set = 0x20,
    output_clear = 0x24,
    direction_set = 0x28,
    direction_clear = 0x2C,
    configurations = 0x80,
};

// Fields of a pin's configuration.
constexpr std::uint32_t no_interrupt = 0x10;
constexpr std::uint32_t edge_trigger = 0x20;
constexpr unsigned polarity_shift = 6;  // two bits
enum polarity : unsigned { falling_or_low, rising_or_high, either_edge };

bool asks_for_interrupt(std::uint32_t configuration, bool before, bool now)
{
    if (configuration & no_interrupt)
        return false;
    unsigned polarity = configuration >> polarity_shift & 3;
    if (!(configuration & edge_trigger))
        return now == (polarity == rising_or_high);
    return now != before && (polarity == either_edge || now == (polarity == rising_or_high));
}

}  // namespace

std::uint32_t gpio_bank::triggered(std::uint32_t before) const
{
    std::uint32_t result = 0;
    for (unsigned pin = 0; pin < 32; ++pin) {
        if (asks_for_interrupt(configurations_[pin], before >> pin & 1, level(pin)))
            result |= 1u << pin;
    }
    return result;
}

// Something changed: pins that ask for an interrupt stay pending until the firmware clears them.
void gpio_bank::settle(std::uint32_t before)
{
    pending_ |= triggered(before);
    interrupt_.set((pending_ & enabled_) != 0);
}

void gpio_bank::drive(unsigned pin, bool high)
{
    std::uint32_t before = levels();
    outside_ = (outside_ & ~(1u << pin)) | static_cast<std::uint32_t>(high) << pin;
    settle(before);
}

std::uint32_t gpio_bank::read(std::uint32_t offset)
{
    if (offset >= configurations && offset < configurations + sizeof configurations_)
        return configurations_[(offset - configurations) / 4];
    switch (offset) {
    case data_in:
        return levels();
    case data_out:
        return output_;
    case direction:
        return direction_;
    case interrupt_enable:
        return enabled_;
    case interrupt_status:
        return pending_;
    default:
        return 0;
    }
}

void gpio_bank::write(std::uint32_t offset, std::uint32_t value)
{
    std::uint32_t before = levels();
    if (offset >= configurations && offset < configurations + sizeof configurations_)
        configurations_[(offset - configurations) / 4] = value;
    switch (offset) {
    case data_out:
        output_ = value;
        break;
    case direction:
        direction_ = value;
        break;
    case interrupt_enable:
        enabled_ = value;
        break;
    case interrupt_clear:
        pending_ &= ~value;
        break;
    case output_set:
        output_ |= value;
        break;
    case output_clear:
        output_ &= ~value;
        break;
    case direction_set:
        direction_ |= value;
        break;
    case direction_clear:
        direction_ &= ~value;
        break;
    }
    settle(before);
    if (levels() != before) {
        for (const auto &observer : observers_)
            observer();
    }
}

}  // namespace machine
