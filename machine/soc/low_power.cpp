/*
 * Passes each source's level straight on to its line and, while the core sleeps, decides when to
 * raise the wake line. A write to the argument register is only stored; the command written after
 * it uses it, so the argument has to come first. Both a change of a source and the sleep command
 * end in the same check, and the alarm takes the other way into wake_core.
 */
#include "machine/soc/low_power.h"

namespace machine {
namespace {

enum mailbox_register : std::uint32_t { argument = 0x0, command = 0x4, wake_reason = 0x8 };

enum mailbox_command : std::uint32_t {
    forget_sources = 1,
    watch_source = 2,
    let_core_sleep = 3,
    core_runs = 4,
    limit_sleep = 5,
    take_ethernet = 36,
    take_gpio = 40,
};

constexpr std::uint32_t no_reason = ~0u;
constexpr unsigned ethernet_source = 3;
constexpr unsigned ethernet_link_source = 18;
constexpr milliseconds alarm_step = 10ms;

}  // namespace

void low_power_processor::set_input(unsigned source, bool high)
{
    active_[source] = high;
    sources_[source].set(high);
    check_watched_sources();
}

void low_power_processor::check_watched_sources()
{
    // One sleep has one reason: once it is set, later sources can't replace it until the next
    // sleep command.
    if (!core_sleeps_ || woken_by_)
        return;
    auto asking = active_ & watched_;
    // The lowest number wins: with sources 3 and 18 both active, the reason is 3.
    if (asking.any())
        wake_core(static_cast<unsigned>(asking._Find_first()));
}

void low_power_processor::wake_core(unsigned reason)
{
    woken_by_ = reason;
    alarm_.cancel();
    wake_.set(true);
}

void low_power_processor::obey(std::uint32_t word)
{
    switch (word) {
    case forget_sources:
        watched_.reset();
        break;
    case watch_source:
        watched_.set(argument_);
        break;
    case let_core_sleep:
        core_sleeps_ = true;
        woken_by_.reset();
        // An argument of 5 gives 50 ms.
        if (longest_sleep_ > 0)
            alarm_.after(longest_sleep_ * alarm_step);
        // A source that is active already may not change again, so it has to be checked now. This
        // comes after the alarm is set, because waking cancels it.
        check_watched_sources();
        break;
    case core_runs:
        // The reason stays readable after this command.
        core_sleeps_ = false;
        alarm_.cancel();
        wake_.set(false);
        break;
    case limit_sleep:
        longest_sleep_ = argument_;
        break;
    case take_ethernet:  // see low_power_receiver.h
        watched_.set(ethernet_source);
        watched_.set(ethernet_link_source);
        break;
    case take_gpio:  // the pins keep their levels in any case
        break;
    default:
        report_misuse("low-power processor", "doesn't know command %u", word);
    }
}

std::uint32_t low_power_processor::read(std::uint32_t offset)
{
    if (offset == wake_reason)
        return woken_by_.value_or(no_reason);
    return offset == argument ? argument_ : 0;
}

void low_power_processor::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == argument)
        argument_ = value;
    else if (offset == command)
        obey(value);
}

}  // namespace machine
