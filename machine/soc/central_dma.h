// central_dma.h: the central DMA controller: eight channels that move data between memory and
// devices, each by a list of descriptors.
//
// Memory moves when a descriptor's time has passed, not at once. Data of a device moves as the
// device asks for it.
#pragma once

#include <array>
#include <cstdint>
#include <deque>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/dma_request.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class central_dma : public device, public dma_controller {
public:
    static constexpr unsigned channel_count = 8;
    static constexpr std::uint32_t channel_stride = 0x1000;

    explicit central_dma(interrupt_line interrupt);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;
    void set_request(unsigned peripheral, unsigned accesses) override;

private:
    // Bits of the interrupt status.
    static constexpr std::uint32_t timed_out = 1u << 1;
    static constexpr std::uint32_t complete = 1u << 2;

    struct channel {
        explicit channel(central_dma &controller) : owner{controller} {}

        central_dma &owner;
        std::uint32_t config = 0;
        std::uint32_t control = 0;
        std::uint32_t source = 0;
        std::uint32_t destination = 0;
        std::uint32_t fixed_value = 0;  // only kept
        std::uint32_t interrupts_enabled = 0;
        std::uint32_t interrupts = 0;  // raised, enabled or not
        std::uint32_t timer = 0;
        std::uint32_t link = 0;
        std::uint32_t bytes_left = 0;  // of the current descriptor
        bool active = false;
        event step{[this] { owner.proceed(*this); }};
        event time_out{[this] { owner.raise(*this, timed_out); }};
    };

    void set_config(channel &which, std::uint32_t value);
    void begin_descriptor(channel &which);
    void proceed(channel &which);
    void move_memory(channel &which);
    void move_as_requested(channel &which);
    void move_one(channel &which, std::uint32_t width);
    void end_descriptor(channel &which);
    void stop(channel &which);
    unsigned requested(const channel &which) const;
    void raise(channel &which, std::uint32_t interrupt);
    void update_interrupt() const;

    interrupt_line interrupt_;
    std::deque<channel> channels_;
    std::array<unsigned, 64> requests_ = {};  // accesses, by peripheral
};

}  // namespace machine
