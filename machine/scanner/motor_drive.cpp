#include "machine/scanner/motor_drive.h"

#include "machine/soc/pwm_blocks.h"
#include "machine/soc/stepper_block.h"

namespace machine {
namespace {

constexpr pin pin_all_asleep{1, 27};  // of both motors' chips

constexpr double volts_at_rest = 0.356;
constexpr double volts_more_at_full_duty = 1.52;

}  // namespace

double motor_drive::find_gear() const
{
    bool is_on = pins_.get(wires_.enable) && pins_.get(wires_.awake) &&
                 !pins_.get(pin_all_asleep) && pwm_.runs(wires_.current_pwm);
    if (!is_on)
        return 0;
    double microsteps = !pins_.is_output(wires_.step_mode_a) ? 8
                        : pins_.get(wires_.step_mode_b)      ? 2
                                                             : 1;
    return (pins_.get(wires_.direction) ? -1 : 1) / microsteps;
}

double motor_drive::take_steps()
{
    double pulses = block_.pulses();
    double steps = (pulses - pulses_) * gear_;
    pulses_ = pulses;
    gear_ = find_gear();
    return steps;
}

bool motor_drive::turns() const
{
    return gear_ != 0 && block_.makes_steps();
}

double motor_drive::sense_volts() const
{
    return volts_at_rest + volts_more_at_full_duty * pwm_.duty(wires_.current_pwm);
}

}  // namespace machine
