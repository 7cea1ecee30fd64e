/*
 * Keeps the registers as raw codes and works out gain and offset from them at each call, so a
 * write counts at once.
 */
#include "machine/devices/analog_front_end.h"

#include <algorithm>

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr int offset_zero_code = 128;
constexpr double offset_step = 80;

}  // namespace

double analog_front_end::gain(lamp colour) const
{
    // Code 92 gives a factor of 1; the largest code, 255, still leaves a divisor of 23.
    return 186.0 / (278 - registers_[reg_gains + static_cast<unsigned>(colour)]);
}

double analog_front_end::offset(lamp colour) const
{
    // Code 0, as after a reset, means -10240 rather than no offset.
    return (registers_[reg_offsets + static_cast<unsigned>(colour)] - offset_zero_code) *
           offset_step;
}

void analog_front_end::write(unsigned number, std::uint8_t value)
{
    if (number >= register_count) {
        report_misuse("analog front end", "register %u written, which it doesn't have", number);
        return;
    }
    if (number == reg_reset)
        std::ranges::fill(registers_, std::uint8_t{0});
    registers_[number] = value;
}

}  // namespace machine
