/*
 * Turns the control bits, the power, the fault and the time the mirror has turned into one status
 * word. Whatever changes one of these inputs then calls update(), which rebuilds the status and
 * raises the interrupt if it differs. Time enters through pass() alone.
 */
#include "machine/engine/laser_unit.h"

namespace machine {
namespace {

enum laser_register : std::uint32_t { control = 0x00, status = 0x04 };

constexpr std::uint32_t control_mirror = 0x1;
constexpr std::uint32_t control_diode = 0x2;
constexpr std::uint32_t status_locked = 0x1;
constexpr std::uint32_t status_beam = 0x2;

constexpr std::chrono::seconds time_to_lock = 2s;

}  // namespace

bool laser_unit::mirror_turns() const
{
    return powered_ && (control_ & control_mirror);
}

bool laser_unit::shines() const
{
    return powered_ && (control_ & control_diode) && fault_ != fault::diode_dead;
}

bool laser_unit::scans() const
{
    return status_ == (status_locked | status_beam);
}

void laser_unit::update()
{
    // pass() adds time even to a standing mirror; it is thrown away here, so each stop costs the
    // full 2 s of locking again.
    if (!mirror_turns())
        turned_ = 0ns;
    std::uint32_t before = status_;
    status_ = 0;
    if (turned_ >= time_to_lock && fault_ != fault::mirror_never_locks)
        status_ = status_locked | (shines() ? status_beam : 0);
    if (status_ != before)
        interrupt_.set(true);
}

void laser_unit::pass(nanoseconds time)
{
    turned_ += time;
    update();
}

void laser_unit::set_power(bool on)
{
    // control_ keeps its bits without power, so the mirror starts again by itself when power
    // returns.
    powered_ = on;
    update();
}

void laser_unit::set_fault(fault which)
{
    fault_ = which;
    update();
}

std::uint32_t laser_unit::read(std::uint32_t offset)
{
    if (offset != status)
        return offset == control ? control_ : 0;
    interrupt_.set(false);
    return status_;
}

void laser_unit::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == control)
        control_ = value;
    update();
}

}  // namespace machine
