// feed_by_dma.cpp: the whole move is a chain of descriptors, and the DMA controller hands the motor
// one command after the other. The core takes no interrupt.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/polling/polling.h"
#include "common/scan/motors/stepper_motor.h"

namespace {

// A command counts its steps in 16 bits. An endless one has them all set, and may only stand
// for more steps than that.
constexpr std::uint32_t most_steps = 0xFFFF;
constexpr std::uint32_t longest_command = most_steps / block_steps * block_steps;
// The motor makes no steps between ramp and lines for an ls_start_pos up to this.
constexpr std::uint32_t longest_ignored_skip = 100;
// The ramp down may have so many steps more than the ramp up.
constexpr std::uint32_t most_extra_steps = 33;

struct {
    std::uint32_t long_move_limit = smot_endless_steps;
    bool repeats_line_sync = false;
} feeding;

class move_planner {
public:
    explicit move_planner(stmotor_t &motor) : motor_{motor}, left_{motor.total} {}

    std::vector<stmotor_command_t> plan()
    {
        bool is_endless = motor_.total >= feeding.long_move_limit;
        bool has_constant_part = motor_.up_end < motor_.down_start;
        motor_.cruise_ends.clear();
        speed_up();
        if (motor_.line_sync && (has_constant_part || motor_.ls_start_pos > longest_ignored_skip))
            start_lines();
        else
            line_sync_is_due_ = motor_.line_sync;
        if (has_constant_part && is_endless) {
            go_on_for_ever();
        } else {
            // start_lines() has made the first block of the constant part.
            std::uint32_t already_made = motor_.line_sync ? block_steps : 0;
            std::uint32_t constant = motor_.down_start - motor_.up_end;
            spend(cruise(constant - std::min(constant, already_made)));
            slow_down();
        }
        hold(posthold_steps);
        return std::move(commands_);
    }

private:
    void speed_up()
    {
        for (std::uint32_t block = 0; block < motor_.up_end / block_steps; ++block)
            step(block_steps, motor_.accel[block]);
        spend(motor_.up_end / block_steps * block_steps);
    }

    // The lines that are skipped come on top of the move.
    void start_lines()
    {
        LOG_LINE(smot_log_id, LOG_DEBUG, "ls_start_pos=%d,ramp_up_steps=%d\n", motor_.ls_start_pos,
                 motor_.up_end);
        if (motor_.ls_start_pos > longest_ignored_skip)
            cruise(motor_.ls_start_pos - block_steps);
        line_sync_is_due_ = true;
        step(block_steps, motor_.speed->pwm_p_target);
        spend(block_steps);
    }

    // Returns the steps of the commands, which are a little more than wanted.
    std::uint32_t cruise(std::uint32_t steps)
    {
        std::uint32_t times = steps / longest_command, rest = steps % longest_command;
        if (rest + block_steps >= longest_command) {
            ++times;
            rest = 0;
        }
        LOG_LINE(smot_log_id, LOG_DEBUG, "[skip lines]tgt_times=%d,tgt_remain=%d\n", times, rest);
        for (std::uint32_t i = 0; i < times; ++i)
            step(longest_command, motor_.speed->pwm_p_target);
        if (rest > 0) {
            rest = (rest / block_steps + 1) * block_steps;
            step(rest, motor_.speed->pwm_p_target);
        }
        return times * longest_command + rest;
    }

    void go_on_for_ever()
    {
        DBG_ASSERT_TEXT("0", motor_.down_start - motor_.up_end > most_steps);
        std::uint32_t flags = command_endless | (motor_.forward ? command_endless_forward : 0);
        add(stmotor_make_command(motor_, most_steps, motor_.speed->pwm_p_target, flags));
        motor_.cruise_ends.push_back(UINT32_MAX);
    }

    void slow_down()
    {
        if (motor_.decel.empty())
            return;
        std::uint32_t longest = (motor_.up_end + most_extra_steps) / block_steps * block_steps;
        std::uint32_t steps = std::min(left_, longest);
        for (std::uint32_t block = 0; block < steps / block_steps; ++block) {
            std::size_t row = std::min<std::size_t>(block, motor_.decel.size() - 1);
            add(stmotor_make_command(motor_, block_steps, motor_.decel[row], take_line_sync()));
        }
        // The motor doesn't make a last part of less than a block, but holds for a block's time.
        if (steps % block_steps != 0)
            hold(block_steps);
    }

    void spend(std::uint32_t steps) { left_ -= std::min(left_, steps); }

    // A command before the ramp down.
    void step(std::uint32_t steps, std::uint32_t period)
    {
        add(stmotor_make_command(motor_, steps, period, take_line_sync()));
        end_ += steps;
        motor_.cruise_ends.push_back(end_);
    }

    void hold(std::uint32_t step_times) { add(stmotor_make_hold(motor_, step_times)); }
    void add(const stmotor_command_t &command) { commands_.push_back(command); }

    std::uint32_t take_line_sync()
    {
        std::uint32_t flag = line_sync_is_due_ ? command_line_sync : 0;
        line_sync_is_due_ = line_sync_is_due_ && feeding.repeats_line_sync;
        return flag;
    }

    stmotor_t &motor_;
    std::vector<stmotor_command_t> commands_;
    std::uint32_t left_;
    std::uint32_t end_ = 0;
    bool line_sync_is_due_ = false;
};

// The chain is read by the controller until its transfer has ended, so that comes first.
void give_back_channel(stmotor_t &motor)
{
    if (motor.channel) {
        CdmaTransferHalt(motor.channel);
        int err = CdmaClose(motor.channel);
        if (err != 0)
            LOG_LINE(smot_log_id, LOG_ERR, "CdmaClose error\n");
        DBG_ASSERT_TEXT("0", err == 0);
        motor.channel = nullptr;
    }
    motor.busy = false;
    CdmaChainFree(motor.stmotor_cdma_chain);
    motor.stmotor_cdma_chain = nullptr;
}

void when_all_is_loaded(void *context, std::uint32_t)
{
    static_cast<stmotor_t *>(context)->busy = false;
}

}  // namespace

std::vector<stmotor_command_t> stmotor_plan_move(stmotor_t &motor)
{
    return move_planner{motor}.plan();
}

void stmotor_start_by_dma(stmotor_t &motor)
{
    give_back_channel(motor);
    std::vector<stmotor_command_t> commands = stmotor_plan_move(motor);
    constexpr std::uint32_t words = sizeof(stmotor_command_t) / sizeof(std::uint32_t);
    motor.stmotor_cdma_chain = CdmaChainCreate(static_cast<std::uint32_t>(commands.size()), words);
    DBG_ASSERT_TEXT("stmotors[motor_id].stmotor_cdma_chain!=NULL", motor.stmotor_cdma_chain);
    for (const stmotor_command_t &command : commands)
        CdmaChainAddDescriptor(motor.stmotor_cdma_chain, motor.base + step_period, &command.period,
                               words);

    int err = CdmaOpen(CDMA_FIND_CHANNEL, &motor.channel);
    DBG_ASSERT_TEXT("0", err == 0);
    motor.busy = true;
    err = CdmaChainTransfer(motor.channel, motor.stmotor_cdma_chain, motor.dma_request,
                            when_all_is_loaded, &motor);
    DBG_ASSERT_TEXT("0", err == 0);
    motor.state = stmotor_holding;
    motor.set_bits(step_control, control_dma, true);
    motor.set_bits(step_control, control_run, true);
    motor.write(step_setup_14, setup_14_value);
}

void stmotor_skip_to_ramp_down(stmotor_t &motor)
{
    constexpr int most_polls = 1000;  // the controller loads a command within a microsecond
    std::uint32_t done = stmotor_count_steps(motor);
    auto running = std::ranges::upper_bound(motor.cruise_ends, done);
    auto left = motor.cruise_ends.end() - running;
    LOG_LINE(smot_log_id, LOG_DEBUG, "0.cmd_remain=%d,step_moved=%ld\n", static_cast<int>(left),
             static_cast<long>(done));
    for (; left > 0; --left) {
        if (reg_poll(motor.base + step_empty, 0, empty_no_command, 0, most_polls,
                     poll_until::equals) != 0)
            break;
        motor.set_bits(step_action, action_abort, true);
    }
    motor.set_bits(step_action, action_abort, false);
    motor.cruise_ends.clear();
    motor.set_bits(step_stop_request, stop_request_stop, true);
}

void smot_step_set_long_move_limit(std::uint32_t steps)
{
    feeding.long_move_limit = steps;
}

void smot_step_set_ls_repeat(std::uint8_t value)
{
    feeding.repeats_line_sync = value != 0;
}
