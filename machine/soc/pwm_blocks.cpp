/*
 * Works out where each pulse generator stands from the clock, whenever somebody asks, instead of
 * running events. A block stores only its settings and its start time, which find_position turns
 * into a semicycle and a count. A block runs when both its bit in the global register and its own
 * enable bit are set; whichever is set last fixes the start. A new length moves the start time, so
 * that the position is kept.
 */
#include "machine/soc/pwm_blocks.h"

#include "machine/soc/count_time.h"

namespace machine {
namespace {

// The first register enables the blocks, one bit each. Their windows follow.
constexpr std::uint32_t global_enable = 0x00;
constexpr std::uint32_t block_size = 0x100;

enum window_register : std::uint32_t {
    control = 0x00,
    delay_count = 0x04,
    first_length = 0x08,
    second_length = 0x0C,
    status = 0x20,
};

constexpr std::uint32_t control_enable = 0x01;
constexpr std::uint32_t status_second = 1u << 29;

// The bus clock counts, or with bits 4 to 7 of the control register a slower one.
nanoseconds count_time_of(std::uint32_t control_value)
{
    return count_time(5ns, control_value >> 4 & 0xF);
}

}  // namespace

bool pwm_blocks::runs(unsigned number) const
{
    return (enabled_ >> number & 1) && (blocks_[number].control & control_enable);
}

double pwm_blocks::duty(unsigned number) const
{
    double first = blocks_[number].lengths[0];
    // Lengths of 300 and 100 give 0.75. The test for a first length above 0 also avoids dividing 0
    // by 0.
    return runs(number) && first > 0 ? first / (first + blocks_[number].lengths[1]) : 0;
}

pwm_blocks::position pwm_blocks::find_position(unsigned number) const
{
    const block &which = blocks_[number];
    std::uint32_t cycle = which.lengths[0] + which.lengths[1];
    if (!runs(number) || cycle == 0)
        return {.semicycle = 0, .count = 0};
    // With a delay of 10 and lengths of 30 and 20, 95 elapsed counts leave 85, which is 35 into a
    // cycle of 50: semicycle 1, count 5.
    std::int64_t counts = (now() - which.started) / count_time_of(which.control) - which.delay;
    if (counts < 0)
        return {.semicycle = 0, .count = 0};
    auto count = static_cast<std::uint32_t>(counts % cycle);
    if (count < which.lengths[0])
        return {.semicycle = 0, .count = count};
    return {.semicycle = 1, .count = count - which.lengths[0]};
}

// The count goes on towards the new end.
void pwm_blocks::set_length(unsigned number, unsigned semicycle, std::uint32_t length)
{
    block &which = blocks_[number];
    // The position has to be taken before the new length is stored, as it depends on the old one.
    position at = find_position(number);
    which.lengths[semicycle] = length;
    if (!runs(number))
        return;
    if (at.semicycle == semicycle && at.count >= length)
        report_misuse("PWM", "block %u has passed its new length %u", number, length);
    // The start is rebuilt as if this were the first cycle. In semicycle 1 at count 5, with a
    // delay of 10 and a new first length of 40, it is put 55 counts back, which gives the same
    // position again.
    std::uint32_t counts = which.delay + (at.semicycle == 1 ? which.lengths[0] : 0) + at.count;
    which.started = now() - counts * count_time_of(which.control);
}

std::uint32_t pwm_blocks::read(std::uint32_t offset)
{
    if (offset < block_size)
        return offset == global_enable ? enabled_ : 0;
    // The window at 0x100 is that of block 0, so offset 0x320 is the status of block 2.
    unsigned number = offset / block_size - 1;
    const block &which = blocks_[number];
    switch (offset % block_size) {
    case control:
        return which.control;
    case delay_count:
        return which.delay;
    case first_length:
        return which.lengths[0];
    case second_length:
        return which.lengths[1];
    case status: {
        position at = find_position(number);
        return at.count | (at.semicycle == 1 ? status_second : 0);
    }
    default:
        return 0;
    }
}

void pwm_blocks::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset < block_size) {
        // Only bits that change from 0 to 1 start a block; those written again as 1 go on
        // undisturbed.
        std::uint32_t started = value & ~enabled_;
        enabled_ = value;
        for (unsigned number = 0; number < std::size(blocks_); ++number) {
            if (started >> number & 1)
                blocks_[number].started = now();
        }
        return;
    }
    unsigned number = offset / block_size - 1;
    block &which = blocks_[number];
    switch (offset % block_size) {
    case control:
        if (value & ~which.control & control_enable)
            which.started = now();
        which.control = value;
        break;
    case delay_count:
        which.delay = value;
        break;
    case first_length:
        set_length(number, 0, value);
        break;
    case second_length:
        set_length(number, 1, value);
        break;
    }
}

}  // namespace machine
