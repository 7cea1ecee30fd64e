/*
 * Acts on mailbox commands without running the coprocessor's program step by step. Each write ends
 * in take_command(), which starts a timer if a command is there and the program would come to its
 * wait instruction. When the time is over, carry_out() passes the command to the front end and
 * zeroes its word, from which the firmware can tell that it is done.
 */
#include "machine/soc/scan_coprocessor.h"

#include "machine/devices/analog_front_end.h"

namespace machine {
namespace {

constexpr std::uint32_t reg_control = 0x100;
constexpr std::uint32_t reg_instruction = 0x104;
constexpr std::uint32_t memory_base = 0x1000;

constexpr std::uint32_t control_run = 1u << 0;
constexpr std::uint32_t control_reset = 1u << 31;

enum mailbox_word : unsigned { word_command, word_number, word_value };
enum mailbox_command : std::uint16_t {
    write_register = 0x8000,
    start_acquisition = 0x8003,
    stop_acquisition = 0x8004,
};

constexpr std::uint16_t no_operation = 0x1200;
constexpr std::uint16_t wait_for_command = 0x2000;
constexpr std::uint16_t go_to = 0x3000;  // plus the number of the word

constexpr nanoseconds reset_time = 15us;
constexpr nanoseconds command_time = 2us;  // the front end's serial port

}  // namespace

// Whether the program comes to the instruction that waits, from where it was started.
bool scan_coprocessor::waits_for_command() const
{
    if (!(registers_[reg_control / 4] & control_run))
        return false;
    // With 0x1200 at word 3, 0x3008 at word 4 and 0x2000 at word 8, a start at 3 goes 3, 4, 8 and
    // gives true. The limit on steps ends a program that jumps in a circle, such as 0x3005 at word
    // 5.
    unsigned at = registers_[reg_instruction / 4];
    for (std::size_t steps = 0; steps < memory_.size(); ++steps) {
        std::uint16_t instruction = memory_[at % memory_.size()];
        if (instruction == wait_for_command)
            return true;
        if (instruction >= go_to && instruction < go_to + memory_.size())
            at = instruction - go_to;
        else if (instruction == no_operation)
            ++at;
        else
            return false;
    }
    return false;
}

void scan_coprocessor::take_command()
{
    if (memory_[word_command] != 0 && !carried_out_.pending() && waits_for_command())
        carried_out_.after(command_time);
}

void scan_coprocessor::carry_out()
{
    switch (memory_[word_command]) {
    case write_register:
        front_end_.write(memory_[word_number], static_cast<std::uint8_t>(memory_[word_value]));
        break;
    case start_acquisition:
        front_end_.set_acquisition(true);
        break;
    case stop_acquisition:
        front_end_.set_acquisition(false);
        break;
    default:
        report_misuse("scan coprocessor", "unknown command 0x%04x", memory_[word_command]);
    }
    // An unknown command is cleared too. If the word stayed, the next write would start the same
    // command again.
    memory_[word_command] = 0;
}

std::uint32_t scan_coprocessor::read(std::uint32_t offset)
{
    if (offset >= memory_base)
        return memory_[(offset - memory_base) / 4 % memory_.size()];
    if (offset / 4 >= registers_.size())
        return 0;
    std::uint32_t value = registers_[offset / 4];
    return offset == reg_control && reset_done_.pending() ? value | control_reset : value;
}

void scan_coprocessor::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset >= memory_base) {
        memory_[(offset - memory_base) / 4 % memory_.size()] = static_cast<std::uint16_t>(value);
    } else if (offset == reg_control) {
        registers_[reg_control / 4] = value & ~control_reset;
        if (value & control_reset)
            reset_done_.after(reset_time);
        // The command word stays, so a cancelled command starts afresh once the run bit is set
        // again.
        if (!(value & control_run))
            carried_out_.cancel();
    } else if (offset / 4 < registers_.size()) {
        registers_[offset / 4] = value;
    }
    // The command, the program and the run bit may come in any order, so the write that completes
    // them starts the command.
    take_command();
}

}  // namespace machine
