/*
 * Converts elapsed time into whole motor steps and queues the sensor edges for the firmware to
 * take through registers. The caller asks for the steps that are due, reports each with
 * count_step() and then captures the edges it caused, so that an edge carries the position of its
 * own step.
 */
#include "machine/engine/paper_drive.h"

#include <algorithm>

namespace machine {
namespace {

enum drive_register : std::uint32_t {
    reg_control = 0x00,
    reg_rate = 0x04,
    reg_position = 0x08,
    reg_width = 0x0C,
    reg_length = 0x10,
    reg_edge = 0x20,
    reg_edge_step = 0x24,
};

constexpr std::uint32_t edge_valid = 1u << 31;
constexpr std::uint32_t edge_at_exit = 0x2;
constexpr std::uint32_t edge_arrived = 0x1;
constexpr std::size_t most_edges = 8;  // that wait to be taken; further ones are lost

constexpr std::uint32_t highest_rate = 4000;

}  // namespace

void paper_drive::set_power(bool on)
{
    powered_ = on;
    if (!on)
        on_ = false;
}

unsigned paper_drive::most_steps_in(nanoseconds time) const
{
    // One more than the time alone gives, for the fraction carried over: 50 ms at 1000 steps a
    // second may make 51.
    return turns() ? static_cast<unsigned>(time * rate_ / 1s) + 1 : 0;
}

unsigned paper_drive::take_steps(nanoseconds time)
{
    if (!turns())
        return 0;
    // At 1010 steps a second, 50 ms are 50.5 steps: the first call returns 50 and the second 51.
    step_fraction_ += time * rate_;
    auto steps = static_cast<unsigned>(step_fraction_ / 1s);
    step_fraction_ %= 1s;
    return steps;
}

void paper_drive::capture(paper_sensor sensor, bool arrived)
{
    std::uint32_t kind = edge_valid | (sensor == paper_sensor::exit ? edge_at_exit : 0) |
                         (arrived ? edge_arrived : 0);
    if (edges_.size() < most_edges)
        edges_.push_back({kind, position_});
}

std::uint32_t paper_drive::take_edge()
{
    if (edges_.empty())
        return 0;
    edge oldest = edges_.front();
    edges_.pop_front();
    // Kept apart from the queue, so the edge must be read before its step.
    taken_position_ = oldest.position;
    return oldest.kind;
}

std::uint32_t paper_drive::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_control:
        return on_;
    case reg_rate:
        return rate_;
    case reg_position:
        return position_;
    case reg_edge:
        return take_edge();
    case reg_edge_step:
        return taken_position_;
    default:
        return 0;
    }
}

void paper_drive::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case reg_control:
        // A run bit written without power is dropped, and the motor stays off when power returns
        // until it is written again.
        on_ = powered_ && (value & 1);
        break;
    case reg_rate:
        rate_ = std::min(value, highest_rate);
        break;
    case reg_width:
        expected_.width = value;
        break;
    case reg_length:
        expected_.length = value;
        break;
    }
}

}  // namespace machine
