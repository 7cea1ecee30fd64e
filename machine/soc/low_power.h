// low_power.h: the small processor that watches the wake sources while the core sleeps.
//
// The firmware tells it in its mailbox which interrupt sources may end the sleep. When one of these
// is active, or a time has passed, it wakes the core by an interrupt of its own.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class low_power_processor : public device, public interrupt_controller {
public:
    // All sources pass by here on their way to the core's controllers.
    low_power_processor(std::vector<interrupt_line> sources, interrupt_line wake)
        : sources_{std::move(sources)}, wake_{wake}
    {
    }
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;
    void set_input(unsigned source, bool high) override;

    // From the firmware's command to sleep until its command after waking.
    bool core_sleeps() const { return core_sleeps_; }

private:
    static constexpr unsigned source_count = 100;
    static constexpr unsigned alarm_reason = source_count;  // the time has passed

    void obey(std::uint32_t command);
    void check_watched_sources();
    void wake_core(unsigned reason);

    std::vector<interrupt_line> sources_;
    std::bitset<source_count> active_, watched_;
    interrupt_line wake_;
    std::uint32_t argument_ = 0;       // of the next command
    std::uint32_t longest_sleep_ = 0;  // in steps of 10 ms, 0: no limit
    bool core_sleeps_ = false;
    std::optional<unsigned> woken_by_;  // the source, or alarm_reason
    event alarm_{[this] { wake_core(alarm_reason); }};
};

}  // namespace machine
