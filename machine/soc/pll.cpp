/*
 * Keeps four control registers and works out the lock state from the clock at each read, so no
 * event is needed.
 */
#include "machine/soc/pll.h"

namespace machine {
namespace {

constexpr std::uint32_t status = 0x10;  // behind the four control registers
constexpr std::uint32_t status_locked = 1;
constexpr std::uint32_t control_on = 1;  // in the first control register
constexpr nanoseconds lock_time = 150us;

}  // namespace

std::uint32_t pll::read(std::uint32_t offset)
{
    if (offset < status)
        return controls_[offset / 4];
    bool is_on = controls_[0] & control_on;
    return is_on && now() - started_ >= lock_time ? status_locked : 0;
}

void pll::write(std::uint32_t offset, std::uint32_t value)
{
    // Only a change from 0 to 1 restarts the lock time, so this must compare before the store
    // below.
    if (offset == 0 && (value & ~controls_[0] & control_on))
        started_ = now();
    if (offset < status)
        controls_[offset / 4] = value;
}

}  // namespace machine
