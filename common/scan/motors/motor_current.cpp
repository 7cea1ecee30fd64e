/*
 * Sets each motor's current through the duty of a PWM output and measures whether it has settled.
 * smot_set_current_mode() takes a duty from the table, smot_set_current_duty() turns it into
 * semicycles and arms a one-shot timer, and check_current(), the timer's callback, compares the
 * voltage with the expected one. The caller polls smot_current_is_ready(), which arms the timer
 * again until the answer is true. The table, the period and both motors' state lie in `currents`,
 * shared by callers and callback. smot_current_init() has to come first, as it creates the outputs
 * and timers.
 */
#include "common/scan/motors/motor_current.h"

#include "common/base/memory/memory.h"
#include "common/devices/engine/adc.h"
#include "common/devices/pwm/pwm.h"
#include "common/scan/motors/stepper_motor.h"

namespace {

constexpr std::uint16_t power_on_period = 19700;  // counts of 5.076 ns, some 100 us
constexpr int most_failures = 8;                  // wrong measurements in a row
constexpr std::uint32_t check_ticks = 1;          // after which a current is measured, once
constexpr std::uint32_t no_repeat = 0;

// How far a measurement may be from the expected voltage.
constexpr std::uint32_t settled_percent = 3;
constexpr std::uint32_t normal_percent = 10;  // beyond it, the log has a warning

// Millivolts for each entry of the duty table. Both have rows for the flatbed and the feeder, with
// full steps and with microsteps.
constexpr std::uint16_t expected_mv[2][2][smot_current_modes] = {
    {{590, 625, 677, 746}, {776, 801, 838, 887}},
    {{538, 625, 711, 798}, {739, 801, 862, 924}},
};

struct current_t {
    // Log lines have one or the other.
    const char *name;
    const char *small_name;
    unsigned pwm_block;
    std::uint8_t pwm_delay;
    board_adc_key sensor;

    // Owned here: create_pwm() frees it before it makes another.
    pwm_t *pwm = nullptr;
    tx_timer timer;
    bool is_busy = false;
    bool is_ready = false;
    std::uint8_t mode = 0;
    bool microsteps = false;
    int failures = 0;
};

// The duties are indexed by motor, microsteps and mode, just as expected_mv is, and the two belong
// together: a new duty needs the voltage it brings about there, or the current counts as settled
// only after the eighth failure.
struct {
    // The last row's 2950 is no slip: the flatbed's also belongs to 801 mV. The feeder's speeds use
    // no other entry of that row.
    std::uint16_t duties[2][2][smot_current_modes] = {
        {{1570, 1893, 2051, 2261}, {2352, 2950, 3200, 3500}},
        {{1200, 1893, 2156, 2419}, {2240, 2950, 2613, 2800}},
    };
    std::uint16_t period = power_on_period;
    current_t motors[2] = {
        {.name = "FB",
         .small_name = "fb",
         .pwm_block = 8,
         .pwm_delay = 0,
         .sensor = board_adc_flatbed_current},
        {.name = "ADF",
         .small_name = "adf",
         .pwm_block = 9,
         .pwm_delay = 2,
         .sensor = board_adc_feeder_current},
    };
} currents;

current_t *find(std::int8_t motor)
{
    // The motor's id is the index too. Other ids give null, which callers have to test.
    return motor == smot_flatbed || motor == smot_feeder ? &currents.motors[motor] : nullptr;
}

// Whole numbers, rounded down, and both ends count. For 590 mV, 3 percent accept 572 to 607 and 10
// percent 531 to 649.
bool lies_within(std::uint32_t value, std::uint32_t expected, std::uint32_t percent)
{
    return value >= expected * (100 - percent) / 100 && value <= expected * (100 + percent) / 100;
}

void report_failures(const current_t &current, std::uint32_t mv, std::uint32_t expected)
{
    if (!lies_within(mv, expected, normal_percent))
        LOG_LINE(smot_log_id, LOG_WARNING, "[smot]%s current abnormal %d,%d(%d-%d)\n",
                 current.small_name, current.failures, mv, expected * (100 - normal_percent) / 100,
                 expected * (100 + normal_percent) / 100);
    LOG_LINE(smot_log_id, LOG_DEBUG, "[smot]%s adc %d,%d,%d,%d\n", current.small_name, mv, expected,
             expected * (100 - settled_percent) / 100, expected * (100 + settled_percent) / 100);
}

// The timer's callback. A current that doesn't settle doesn't keep the scanner from moving.
void check_current(std::uintptr_t motor)
{
    current_t &current = currents.motors[motor];
    // `mode` is an index into expected_mv below, hence the range check. Leaving here changes
    // nothing, and a later smot_current_is_ready() can arm the timer again.
    if (current.is_busy || current.mode >= smot_current_modes) {
        LOG_LINE(smot_log_id, LOG_WARNING, "[smot]%s current timer is busy %d\n",
                 current.small_name, current.mode);
        return;
    }
    current.is_busy = true;
    std::uint32_t mv = smot_read_current_mv(static_cast<std::int8_t>(motor));
    std::uint32_t expected = expected_mv[motor][current.microsteps][current.mode];
    current.is_ready = lies_within(mv, expected, settled_percent);
    current.failures = current.is_ready ? 0 : current.failures + 1;
    // After seven failures the current still isn't ready; the eighth makes it so and starts the
    // count again.
    if (current.failures == most_failures) {
        report_failures(current, mv, expected);
        current.failures = 0;
        current.is_ready = true;
    }
    current.is_busy = false;
}

// A one-shot timer that has run out has to be changed before it can be activated again, and must
// be inactive for that. Each call starts the wait afresh, so polling faster than the timer runs
// out keeps putting the measurement off.
void arm_check(current_t &current)
{
    tx_timer_deactivate(current.timer);
    tx_timer_change(current.timer, check_ticks, no_repeat);
    if (tx_status status = tx_timer_activate(current.timer); status != TX_SUCCESS)
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]active %s timer error(0x%x)\n", current.name, status);
}

void create_pwm(current_t &current)
{
    constexpr std::uint8_t delay_mode = 1;
    constexpr bool active_high = true;
    constexpr std::uint8_t timebase = 0;  // counts of 5.076 ns

    mem_free(current.pwm);
    // Any duty will do here: smot_set_current_duty() sets another one before the output goes on.
    auto first = static_cast<std::uint16_t>(currents.period * 33 / 100);
    current.pwm =
        pwm_create(current.pwm_block, delay_mode, current.pwm_delay, first,
                   static_cast<std::uint16_t>(currents.period - first), active_high, timebase);
    pwm_set_duty(current.pwm, 0);
}

}  // namespace

void smot_current_init()
{
    for (std::int8_t motor : {smot_flatbed, smot_feeder}) {
        current_t &current = currents.motors[motor];
        create_pwm(current);
        // Created inactive: the first measurement comes after arm_check(). The motor's id goes
        // along as the callback's argument.
        tx_status status = tx_timer_create(
            current.timer, motor == smot_flatbed ? "fb_current_timer" : "adf_current_timer",
            check_current, motor, check_ticks, no_repeat, false);
        LOG_LINE(smot_log_id, LOG_INFO, "[smot]create %s timer 0x%x\n", current.small_name, status);
    }
}

void smot_set_current_mode(std::int8_t motor, std::uint8_t mode, std::uint8_t speed)
{
    current_t *current = find(motor);
    if (mode >= smot_current_modes) {
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]current mode %d invalid.\n", mode);
    } else if (!current) {
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]motor id %d invalid.\n", motor);
    } else if (speed >= stmotor_of(motor).config->speeds.size()) {
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]%s dpi %d invalid.\n", current->small_name, speed);
    } else {
        // Stored before the duty is set, as that arms the timer and check_current() looks up the
        // expected voltage with them. Flatbed colour 300, mode 1 with 2 microsteps, has duty 2950
        // and expects 801 mV.
        current->mode = mode;
        current->microsteps = stmotor_of(motor).config->speeds[speed].microsteps > 1;
        LOG_LINE(smot_log_id, LOG_DEBUG, "[smot]currentmode %d section %d.\n", mode,
                 current->microsteps);
        smot_set_current_duty(motor, currents.duties[motor][current->microsteps][mode]);
    }
}

bool smot_current_is_ready(std::int8_t motor)
{
    current_t *current = find(motor);
    if (!current) {
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]get current status err %d", motor);
        return false;
    }
    if (!current->is_ready)
        arm_check(*current);
    return current->is_ready;
}

void smot_current_off(std::int8_t motor)
{
    if (find(motor))
        smot_set_current_duty(motor, 0);
    else
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]turnoff current %d err\n", motor);
}

void smot_set_current_duty(std::int8_t motor, std::uint32_t duty)
{
    current_t *current = find(motor);
    if (!current) {
        LOG_LINE(smot_log_id, LOG_ERR, "[smot]current pwm index %d invalid.\n", motor);
        return;
    }
    if (duty == 0 || duty > smot_whole_duty) {
        LOG_LINE(smot_log_id, LOG_DEBUG, "[smot]stop %s duty(%d)\n", current->name, duty);
        // No measurement is asked for here, and the next current has to settle anew.
        current->is_ready = false;
        pwm_set_duty(current->pwm, 0);
        return;
    }
    LOG_LINE(smot_log_id, LOG_DEBUG, "[smot]set %s current duty %d\n", current->name, duty);
    // A duty of 1570 in a period of 19700 counts gives 3092 high and 16608 low. The largest
    // product, 10000 x 65535, fits 32 bits.
    std::uint32_t high = duty * currents.period / smot_whole_duty;
    pwm_set_semicycles(current->pwm, high, currents.period - high);
    arm_check(*current);
}

std::uint32_t smot_read_current_mv(std::int8_t motor)
{
    // The id isn't checked here: it has to be the flatbed's or the feeder's.
    return dec_adc_read_mv(board_adc_lookup(currents.motors[motor].sensor));
}

void smot_set_current_period(std::uint16_t counts)
{
    // Set first, because create_pwm() divides it into the semicycles. The outputs are made again
    // with duty 0, so a duty has to be set before a motor has current.
    currents.period = counts;
    for (std::int8_t motor : {smot_flatbed, smot_feeder}) {
        smot_current_off(motor);
        create_pwm(currents.motors[motor]);
    }
}

std::uint16_t &smot_current_duty_entry(std::int8_t motor, bool microsteps, unsigned mode)
{
    // A reference into the table, so callers can write it. They must keep `mode` below
    // smot_current_modes.
    return currents.duties[motor][microsteps][mode];
}
