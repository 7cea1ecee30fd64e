/*
 * Plays a queue of up to two motor commands against the clock. load_command() makes a command from
 * the registers, begin_first_command() starts the one in front and its timer, and when_over() adds
 * its steps to the totals and begins the next. Between these events the position is worked out
 * from the time that has passed, so no event is needed for a single step.
 */
#include "machine/soc/stepper_block.h"

#include <algorithm>
#include <cmath>

namespace machine {
namespace {

enum stepper_register : std::uint32_t {
    reg_control = 0x00,
    reg_action = 0x04,
    reg_period = 0x50,
    reg_multiplier = 0x58,
    reg_command = 0x5C,
    reg_load = 0x60,
    reg_empty = 0x64,
    reg_busy = 0x74,
    reg_counter = 0x78,
    reg_interrupt_enable = 0x84,
    reg_interrupt_pending = 0x88,
    reg_interrupt_clear = 0x8C,
};

constexpr std::uint32_t control_run = 1u << 0;
constexpr std::uint32_t control_dma = 1u << 1;

constexpr std::uint32_t action_abort = 1u << 0;
constexpr std::uint32_t action_clear_counter = 1u << 4;
constexpr std::uint32_t action_reset_queue = 1u << 8;

// Fields of the command register. The number of steps is in bits 16 to 31.
constexpr std::uint32_t command_endless = 1u << 15;
constexpr std::uint32_t command_line_sync = 1u << 12;
constexpr std::uint32_t command_forward = 1u << 5;
constexpr std::uint32_t command_type = 7;
constexpr std::uint32_t type_step = 1;

constexpr std::uint32_t command_ended = 1u << 8;  // an interrupt

constexpr std::size_t queue_length = 2;
constexpr double step_clock_hz = 196e6;
constexpr std::uint32_t low_24_bits = 0xFFFFFF;

}  // namespace

bool stepper_block::command::is_endless() const
{
    return word & command_endless;
}

bool stepper_block::command::makes_steps() const
{
    return (word & command_type) == type_step;
}

bool stepper_block::runs() const
{
    return (registers_[reg_control / 4] & control_run) && !commands_.empty();
}

bool stepper_block::makes_steps() const
{
    return runs() && commands_.front().makes_steps();
}

double stepper_block::running_pulses() const
{
    if (!makes_steps())
        return 0;
    const command &running = commands_.front();
    // A command of 400 steps that takes 2 s has made 100 after 0.5 s. The part is held at 1
    // because the clock may pass the end before when_over() runs; an endless command goes on at
    // the same rate beyond it.
    double part = static_cast<double>((now() - begun_).count()) /
                  static_cast<double>(running.duration.count());
    return running.steps * (running.is_endless() ? part : std::min(part, 1.0));
}

// The whole steps of the running command, backward ones negative.
std::int64_t stepper_block::running_count() const
{
    auto made = static_cast<std::int64_t>(running_pulses());
    return made != 0 && !(commands_.front().word & command_forward) ? -made : made;
}

// A step takes `period` x `multiplier` clocks. A command without steps is over almost at once.
void stepper_block::load_command()
{
    if (commands_.size() == queue_length) {
        report_misuse("stepper block", "a command was loaded while two others wait");
        return;
    }
    std::uint32_t word = registers_[reg_command / 4];
    double period = registers_[reg_period / 4] & low_24_bits;
    double multiplier = registers_[reg_multiplier / 4] & low_24_bits;
    double steps = word >> 16;
    // For example, 196 steps with a period of 1000 and a multiplier of 1 take 196000 clocks, which
    // is 1 ms. No steps count as a thousandth of one. The minimum of 1 ns covers a period or
    // multiplier of 0, as running_pulses() divides by the duration.
    double seconds = std::max(steps, 1e-3) * period * multiplier / step_clock_hz;
    commands_.push_back({.duration = std::max(nanoseconds{std::llround(seconds * 1e9)}, 1ns),
                         .steps = steps,
                         .word = word});
    // A second command waits in the queue until the first has ended.
    if (commands_.size() == 1)
        begin_first_command(now());
}

// Nothing begins while the block stands or has no command.
void stepper_block::begin_first_command(nanoseconds when)
{
    begun_ = when;
    over_.cancel();
    if (runs()) {
        const command &first = commands_.front();
        // A command that begins late is shortened by the delay: if it should have begun 3 us ago
        // and lasts 10 us, 7 us are left. An endless one gets no timer and runs until it is
        // aborted or the block is stopped.
        if (!first.is_endless())
            over_.after(begun_ + first.duration - now());
        if (first.word & command_line_sync)
            line_sync_();
    }
    // The observer is called even if nothing begins, since the motor may just have come to a stop.
    observer_();
}

void stepper_block::end_first_command()
{
    // Both totals need the command still in front and the run bit still set, or running_pulses()
    // would give 0. A step that was begun but not finished is dropped from both.
    count_ += running_count();
    pulses_ += std::floor(running_pulses());
    commands_.pop_front();
    pending_ |= command_ended;
}

void stepper_block::when_over()
{
    end_first_command();
    // Starting from the due time, and not from the present, keeps delays from adding up over a
    // chain of commands.
    begin_first_command(over_.due());  // the clock may be past that time already
    update();
}

void stepper_block::set_control(std::uint32_t value)
{
    bool ran = registers_[reg_control / 4] & control_run;
    bool is_to_run = value & control_run;
    // This comes before the new value is stored, while the steps made so far can still be worked
    // out. The command that ran is given up; one behind it stays queued for the next start.
    if (ran && !is_to_run && !commands_.empty())
        end_first_command();
    registers_[reg_control / 4] = value;
    // A write that leaves the run bit as it was, such as one that turns on DMA, must not restart
    // the command under way.
    if (ran != is_to_run)
        begin_first_command(now());
}

void stepper_block::set_action(std::uint32_t value)
{
    if ((value & action_abort) && !commands_.empty()) {
        end_first_command();
        begin_first_command(now());
    }
    // While the block runs, the reset leaves the queue alone.
    if ((value & action_reset_queue) && !(registers_[reg_control / 4] & control_run))
        commands_.clear();
    // After 30 of 100 forward steps the count becomes -30, and when the command ends it is 70. The
    // pulses since power-on are left alone.
    if (value & action_clear_counter)
        count_ = -running_count();  // the counter register then reads 0
    registers_[reg_action / 4] = value;
}

void stepper_block::update() const
{
    interrupt_.set(pending_ & registers_[reg_interrupt_enable / 4]);
    bool takes_command =
        (registers_[reg_control / 4] & control_dma) && commands_.size() < queue_length;
    // The request stands for as long as the queue has a free place, whether or not the block runs.
    request_.set(takes_command);
}

std::uint32_t stepper_block::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_empty:
        return commands_.empty();
    case reg_busy:
        return runs();
    case reg_counter:
        // One step backward from 0 reads as 0xFFFFFF.
        return static_cast<std::uint32_t>(count_ + running_count()) & low_24_bits;
    case reg_interrupt_pending:
        return pending_;
    default:
        return offset < sizeof registers_ ? registers_[offset / 4] : 0;
    }
}

void stepper_block::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case reg_control:
        set_control(value);
        break;
    case reg_action:
        set_action(value);
        break;
    case reg_load:
        if (value & 1)
            load_command();
        break;
    case reg_interrupt_clear:
        pending_ &= ~value;
        break;
    default:
        if (offset < sizeof registers_)
            registers_[offset / 4] = value;
    }
    update();
}

}  // namespace machine
