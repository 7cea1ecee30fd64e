#include "machine/soc/timer_block.h"

#include <algorithm>

#include "machine/soc/count_time.h"

namespace machine {
namespace {

// Each timer has a window of 16 bytes. The first register of the first window is the watchdog's,
// that of the third acknowledges the interrupts of all four.
constexpr std::uint32_t window_size = 0x10;
constexpr std::uint32_t watchdog_control = 0x00;
constexpr std::uint32_t acknowledge = 0x20;

enum window_register : std::uint32_t { load = 0x4, control = 0x8, current = 0xC };

// Bits of a timer's control register.
constexpr std::uint32_t enabled = 0x01;
constexpr std::uint32_t periodic = 0x02;

constexpr std::uint32_t watchdog_enabled = 0x80000000;
constexpr std::uint32_t watchdog_kick = 0xF;

// Bits 4 to 7 of the control register: one count lasts 10^n microseconds.
nanoseconds count_time_of(std::uint32_t control)
{
    return count_time(1us, control >> 4 & 0xF);
}

// With the greatest load the timer expires when its counter wraps, after 2^32 counts.
nanoseconds period(std::uint32_t load, std::uint32_t control)
{
    std::int64_t counts = load == UINT32_MAX ? 1ll << 32 : std::max(load, 1u);
    return counts * count_time_of(control);
}

}  // namespace

timer_block::timer_block(const std::array<interrupt_line, 4> &interrupts,
                         std::function<void()> reset)
    : timers_{{.interrupt = interrupts[0], .expiry = true_event{[this] { expire(timers_[0]); }}},
              {.interrupt = interrupts[1], .expiry = true_event{[this] { expire(timers_[1]); }}},
              {.interrupt = interrupts[2], .expiry = true_event{[this] { expire(timers_[2]); }}},
              {.interrupt = interrupts[3], .expiry = true_event{[this] { expire(timers_[3]); }}}},
      reset_{std::move(reset)}
{
}

void timer_block::start(timer &which)
{
    which.started = true_now();
    which.held = false;
    which.expiry.after(period(which.load, which.control));
}

void timer_block::expire(timer &which)
{
    which.interrupt.set(true);
    if (&which == &timers_[0] && (watchdog_ & watchdog_enabled)) {
        reset_();
        return;
    }
    if (!(which.control & periodic)) {
        which.held = true;
        return;
    }
    which.started = which.expiry.due();
    which.expiry.again(period(which.load, which.control));
}

void timer_block::set_control(timer &which, std::uint32_t value)
{
    std::uint32_t old = which.control;
    which.control = value;
    if (!(value & enabled))
        which.expiry.cancel();
    else if (!(old & enabled) || (which.held && (value & periodic)))
        start(which);
}

// While the watchdog runs, a write to the control register must invert the kick bits. Any other
// write resets the chip.
void timer_block::set_watchdog(std::uint32_t value)
{
    bool ran = watchdog_ & watchdog_enabled;
    bool kicked = ((watchdog_ ^ value) & watchdog_kick) == watchdog_kick;
    watchdog_ = value;
    if (ran && !kicked)
        reset_();
    else if (ran && (timers_[0].control & enabled))
        start(timers_[0]);
}

std::uint32_t timer_block::read(std::uint32_t offset)
{
    if (offset == watchdog_control)
        return watchdog_;
    const timer &which = timers_[offset / window_size];
    switch (offset % window_size) {
    case load:
        return which.load;
    case control:
        return which.control;
    case current:
        if (which.held)
            return which.load;
        if (!(which.control & enabled))
            return 0;
        return static_cast<std::uint32_t>((true_now() - which.started) /
                                          count_time_of(which.control));
    default:
        return 0;
    }
}

void timer_block::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == watchdog_control && reset_)
        return set_watchdog(value);
    if (offset == acknowledge) {
        for (unsigned i = 0; i < 4; ++i) {
            if (value >> i & 1)
                timers_[i].interrupt.set(false);
        }
        return;
    }
    timer &which = timers_[offset / window_size];
    switch (offset % window_size) {
    case load:
        which.load = value;
        // The count goes on towards the new end.
        if (which.expiry.pending())
            which.expiry.after(
                std::max(which.started + period(value, which.control) - true_now(), 0ns));
        break;
    case control:
        set_control(which, value);
        break;
    }
}

}  // namespace machine
