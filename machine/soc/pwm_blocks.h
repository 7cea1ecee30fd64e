// pwm_blocks.h: 32 pulse generators, each with a delay and two semicycles that follow each other.
#pragma once

#include <cstdint>

#include "machine/core/bus.h"
#include "machine/core/clock.h"

namespace machine {

class pwm_blocks : public device {
public:
    static constexpr std::uint32_t window_size = 0x2100;

    // Blocks are numbered from 0.
    bool runs(unsigned number) const;
    // The first semicycle's share of the cycle, 0 while the block stands.
    double duty(unsigned number) const;

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct block {
        std::uint32_t control = 0;
        std::uint32_t delay = 0;        // in counts, like the lengths
        std::uint32_t lengths[2] = {};  // of the semicycles
        nanoseconds started{0};
    };
    struct position {
        unsigned semicycle;   // 0 or 1
        std::uint32_t count;  // from its beginning
    };

    // Before the delay is over, and while the block stands, it is the beginning.
    position find_position(unsigned number) const;
    void set_length(unsigned number, unsigned semicycle, std::uint32_t length);

    std::uint32_t enabled_ = 0;
    block blocks_[32];
};

}  // namespace machine
