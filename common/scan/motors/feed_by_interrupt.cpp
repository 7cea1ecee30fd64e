// feed_by_interrupt.cpp: an interrupt hands the motor one command after the other, and looks at the
// stop check each time. The block holds two, so there is a command's time for the next.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/scan/motors/stepper_motor.h"

namespace {

// The low six bits. If one of them is both pending and enabled, stmotor_serve_interrupt() asserts.
constexpr std::uint32_t fault_interrupts = 0x3F;

// Beyond the end of a short ramp its last period holds.
std::uint32_t period_of(const std::vector<std::uint32_t> &ramp, std::uint32_t block)
{
    // The ramp needs at least one entry: for an empty one size() - 1 wraps to the largest value
    // and the index isn't held back.
    return ramp[std::min<std::size_t>(block, ramp.size() - 1)];
}

// Picks the state for the command that is about to be loaded; `done` is what earlier commands
// already took. After the last steps come two holds, postholding and then holding, and the call
// after that ends the move.
stmotor_state next_state(const stmotor_t &motor, std::uint32_t done)
{
    // Without a ramp down, down_start equals total. The comparison is strict, so a block that
    // starts right at down_start still has the constant speed.
    bool slows_down = motor.down_start != motor.total && done > motor.down_start;
    switch (motor.state) {
    case stmotor_holding:
        return motor.up_end > 0 ? stmotor_ramp_up : stmotor_constant;
    case stmotor_ramp_up:
        // With blocks of 32 and up_end at 64, the commands at 0, 32 and 64 ramp up, and the one at
        // 96 falls through.
        if (motor.up_end > 0 && done <= motor.up_end && motor.remaining > 0)
            return stmotor_ramp_up;
        [[fallthrough]];
    case stmotor_constant:
        if (slows_down && motor.remaining > 0)
            return stmotor_ramp_down;
        if (motor.remaining > 0)
            return stmotor_constant;
        break;
    case stmotor_ramp_down:
        if (motor.remaining > 0)
            return stmotor_ramp_down;
        break;
    case stmotor_postholding:
        break;
    default:
        DBG_ASSERT_TEXT("0", false);
    }
    return motor.posthold_is_due ? stmotor_postholding : stmotor_holding;
}

stmotor_command_t make_steps(stmotor_t &motor, std::uint32_t done, bool was_constant)
{
    std::uint32_t steps = std::min(motor.remaining, block_steps);
    std::uint32_t period = motor.speed->pwm_p_target, flags = 0;
    if (motor.state == stmotor_ramp_up) {
        period = period_of(motor.accel, done / block_steps);
    } else if (motor.state == stmotor_ramp_down) {
        // The ramp down is entered with `done` above down_start, and `done` doesn't shrink, so
        // this can't wrap.
        period = period_of(motor.decel, (done - motor.down_start) / block_steps);
    } else if (!was_constant && motor.line_sync) {
        flags = command_line_sync;
        motor.write(step_line_sync, 0);
    }
    motor.remaining -= steps;
    return stmotor_make_command(motor, steps, period, flags);
}

void end_move(stmotor_t &motor)
{
    irq_disable(motor.interrupt);
    smot_step_motor_off(motor.number);
    smot_step_set_events(motor.number, smot_event_ended);
}

void load_next_command(stmotor_t &motor)
{
    // The move goes on. Whoever waits for the event stops it.
    if (motor.stop_check && motor.stop_check()) {
        motor.set_bits(step_action, action_abort, false);  // nobody knows what for
        smot_step_set_events(motor.number, smot_event_stop_check);
    }
    if (motor.stop_requested) {
        // Cleared so that the cut is made once. With total 1000, down_start 900 and 600 remaining,
        // 100 are left; without a ramp down nothing is left and a hold comes next.
        motor.stop_requested = false;
        // Go on with the ramp down, or stay in it.
        motor.remaining = std::min(motor.remaining, motor.total - motor.down_start);
    }
    // Holding with nothing left means that both holds are loaded already, or that the move was
    // empty from the start.
    if (motor.state == stmotor_holding && motor.remaining == 0)
        return end_move(motor);

    std::uint32_t done = motor.total - motor.remaining;
    bool was_constant = motor.state == stmotor_constant;
    motor.state = next_state(motor, done);
    stmotor_command_t command;
    if (motor.state == stmotor_holding || motor.state == stmotor_postholding) {
        command = stmotor_make_hold(motor, posthold_steps);
        motor.posthold_is_due = false;
    } else {
        command = make_steps(motor, done, was_constant);
    }
    motor.write(step_pwm_m, command.pwm_m);
    motor.write(step_period, command.period);
    motor.write(step_acc_incr, command.acc_incr);
    motor.write(step_command, command.word);
    motor.write(step_load, command.load);
}

}  // namespace

void stmotor_start_by_interrupt(stmotor_t &motor)
{
    motor.state = stmotor_holding;
    motor.remaining = motor.total;
    motor.posthold_is_due = true;
    motor.stop_requested = false;
    // An empty move ends in this first call, which sets the ended event; the motor isn't started
    // then.
    load_next_command(motor);
    if (motor.total == 0)
        return;
    // Fills the second place before the motor runs. The interrupt goes on last, since its handler
    // changes the same fields.
    load_next_command(motor);
    motor.set_bits(step_control, control_run, true);
    motor.write(step_setup_14, setup_14_value);
    irq_enable(motor.interrupt);
}

void stmotor_serve_interrupt(std::uint32_t number)
{
    stmotor_t &motor = stmotor_of(static_cast<std::int8_t>(number));
    std::uint32_t pending = motor.read(step_interrupt_pending);
    DBG_ASSERT_TEXT_VALUE("0", !(pending & motor.read(step_interrupt_enable) & fault_interrupts),
                          pending);
    // Cleared before the next load, so that an event raised after that load isn't wiped with the
    // old ones.
    motor.write(step_interrupt_clear, pending & ~fault_interrupts);
    if (pending & event_command_consumed)
        load_next_command(motor);
}
