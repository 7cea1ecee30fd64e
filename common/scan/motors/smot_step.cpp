/*
 * Carries out the motors' moves: it chooses speed and direction, waits for the current, splits the
 * move into ramps and cruise, and starts commands that run on without the caller.
 * `smot_step_init()` comes first, then `smot_step_create_motor()` for each motor; calls that take
 * a number find their motor through `stmotor_of()`. A move can be ended softly, in two parts, or
 * cut off by `stmotor_halt()`. The position is kept in software: each count adds what the block's
 * counter gained since the last one, so the steps must be counted before the counter is cleared.
 */
#include "common/scan/motors/smot_step.h"

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/interrupt/irq.h"
#include "common/scan/motors/motor_current.h"
#include "common/scan/motors/stepper_motor.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"
#include "kits/kernel/mechanics.h"

namespace {

// The chip's four stepper blocks. The first and the last share an interrupt.
constexpr struct {
    std::uint32_t base;
    unsigned interrupt;
    std::uint32_t dma_request;
} blocks[] = {
    {0xF8150000, 6, 32},
    {0xF8151000, 7, 33},
    {0xF8152000, 8, 34},
    {0xF8153000, 6, 35},
};

// The step counter has 24 bits, so differences are masked with this to survive its wrap.
constexpr std::uint32_t counter_bits = 0xFFFFFF;
constexpr unsigned highest_output = 5;
constexpr std::uint32_t settle_ticks = 3;
constexpr std::uint32_t current_poll_ticks = 2;
constexpr std::uint32_t adf_raise_usec = 1000;

struct {
    // Sized once in `smot_step_init()`, so references from `stmotor_of()` stay valid while motors
    // are added.
    std::vector<stmotor_t> stmotors;
    // Numbers below this belong to motors that are set up; the entries after them are still blank.
    int created = 0;
    smot_listener_t listener;
    bool fed_by_dma = true;
    bool adf_is_raised = false;
    int pwr_mgr_id = -1;
} smot;

int change_power(std::uint8_t level, std::uint8_t)
{
    // Any level but "on" counts as sleep.
    stmotor_set_asleep(level != pwr_mgr_on_e);
    LOG_LINE(smot_log_id, LOG_DEBUG, level == pwr_mgr_on_e ? "[smot]wake\n" : "[smot]sleep\n");
    pwr_mgr_followed(smot.pwr_mgr_id, level);
    return pwr_mgr_accepted;
}

void register_power_driver()
{
    constexpr char name[] = "stmo";
    unsigned uid = pwr_mgr_get_uid("smot");
    // The id is kept because `change_power()` has to report with it; the uid is only logged.
    smot.pwr_mgr_id = pwr_mgr_register_driver(name, change_power, pwr_group_scan_motors);
    pwr_mgr_set_driver_mode(name, pwr_mgr_off_e);
    LOG_LINE(smot_log_id, LOG_INFO, "[smot]pwr_mgr_uid=%d,pwr_mgr_id=%d\n", uid, smot.pwr_mgr_id);
}

// Called when the firmware halts.
void smot_step_disable_all()
{
    // Only created motors are visited: `stmotor_of()` would assert on another number, in the
    // middle of a halt.
    for (std::int8_t motor = 0; motor < smot.created; ++motor) {
        smot_set_motor_enable(motor, false);
        smot_step_motor_off(motor);
        smot_current_off(motor);
        LOG_LINE(smot_log_id, LOG_NOTICE, "Stepper driver for motor %d disabled.\n", motor);
    }
}

// Fills all nine entries with one value. 0x12 gives four registers of 0x00120012 and a fifth of
// 0x00000012.
void write_tvt_table(const stmotor_t &motor, std::uint16_t value)
{
    constexpr int values = 9;  // two a register, and the last one alone
    for (int i = 0; i < values / 2; ++i)
        motor.write(static_cast<stepper_register>(step_tvt_table + 4 * i),
                    value | std::uint32_t{value} << 16);
    motor.write(static_cast<stepper_register>(step_tvt_table + 4 * (values / 2)), value);
}

void reset_block(const stmotor_t &motor)
{
    constexpr std::uint32_t all = action_reset_queue | action_clear_counter | action_abort;
    motor.write(step_control, 0);
    // The bits are set and then cleared again, because the block keeps no commands while the queue
    // reset is on.
    motor.set_bits(step_action, all, true);
    motor.set_bits(step_action, all, false);
    motor.write(step_setup_14, setup_14_value);
}

void set_up_block(const stmotor_t &motor)
{
    std::uint32_t outputs = 0;
    for (unsigned i = 0; i < motor.config->outputs.size(); ++i) {
        DBG_ASSERT_TEXT_VALUE("0", motor.config->outputs[i] <= highest_output,
                              motor.config->outputs[i]);
        // Four bits for each output: outputs 0, 1, 2, 3 give 0x3210. The assertion keeps a number
        // from running into its neighbour's bits.
        outputs |= motor.config->outputs[i] << 4 * i;
    }
    motor.write(step_outputs, outputs);
    for (unsigned i = 0; i < motor.config->seq_table.size(); ++i)
        motor.write(static_cast<stepper_register>(step_seq_table + 4 * i),
                    motor.config->seq_table[i]);
    motor.write(step_setup_4c, 5556);
    // Clearing all four bits first makes the field exactly 8, whatever it held before.
    motor.set_bits(step_setup_10, 0xF, false);
    motor.set_bits(step_setup_10, 8, true);
    motor.set_bits(step_setup_0c, 0x10, true);
}

// Where the ramps end and begin. A move that is too short for both has half of each, or no ramp
// down.
void split_move(stmotor_t &motor)
{
    std::uint32_t up = motor.speed->ramp_up * block_steps,
                  down = motor.speed->ramp_down * block_steps;
    const char *text = "mt ##### big >=up+down \n";
    motor.up_end = up;
    // This wraps when the move is shorter than its ramp down, but then the branch below replaces
    // it.
    motor.down_start = motor.total - down;
    if (motor.total < up + down) {
        // With ramps of 4000 and 800 microsteps, a move of 4500 ramps up to 4000 and has no ramp
        // down. One of 3000 never gets to full speed and turns from one ramp to the other at 1500.
        bool reaches_speed = up < motor.total;
        motor.up_end = reaches_speed ? up : motor.total / 2;
        motor.down_start = reaches_speed ? motor.total : motor.total / 2;
        text = reaches_speed ? "mt #####<=up+down \n" : "mt #####<=up \n";
    }
    LOG_LINE(smot_log_id, LOG_DEBUG, "%s", text);
}

void wait_for_current(const stmotor_t &motor, std::uint8_t speed)
{
    smot_set_current_mode(motor.number, motor.speed->current_mode, speed);
    // Sleeps between looks, so a move can only be started by a thread.
    while (!smot_current_is_ready(motor.number))
        mechanics_sleep(current_poll_ticks);
}

void start(stmotor_t &motor)
{
    motor.set_bits(step_setup_0c, 0x10, true);
    // Writing back the pending bits clears them, so that an event left from an earlier move isn't
    // taken for a command of this one.
    motor.write(step_interrupt_clear, motor.read(step_interrupt_pending));
    motor.set_bits(step_interrupt_enable, event_command_consumed, true);
    if (smot.fed_by_dma)
        stmotor_start_by_dma(motor);
    else
        stmotor_start_by_interrupt(motor);
}

}  // namespace

// The reference is to the driver's own entry, so changes made through it last.
stmotor_t &stmotor_of(std::int8_t motor)
{
    DBG_ASSERT_TEXT_VALUE("0", motor >= 0 && motor < smot.created, motor);
    return smot.stmotors[motor];
}

// A command has one fixed period and no change of speed within it (`acc_incr` is 0). A ramp is
// therefore a row of commands with different periods. `motor.speed` and `motor.forward` must be
// set before.
stmotor_command_t stmotor_make_command(const stmotor_t &motor, std::uint32_t steps,
                                       std::uint32_t period, std::uint32_t flags)
{
    return {.period = period,
            .acc_incr = 0,
            .pwm_m = motor.speed->pwm_m,
            .word = steps << command_steps_shift | flags | (motor.forward ? command_forward : 0) |
                    command_step,
            .load = 1};
}

stmotor_command_t stmotor_make_hold(const stmotor_t &motor, std::uint32_t step_times)
{
    stmotor_command_t command =
        stmotor_make_command(motor, step_times, motor.speed->pwm_p_start, 0);
    // Without the step bit the count is a length of time, in periods of `pwm_p_start`, and the
    // motor keeps its place.
    command.word &= ~command_step;
    return command;
}

// --- start-up

SCANERR smot_step_init(int max_motors, const smot_listener_t &listener)
{
    // The filled vector is the mark of an earlier call, so nothing may fill it before this check.
    if (!smot.stmotors.empty())
        return SCANERR_REGISTERED;
    smot.stmotors = std::vector<stmotor_t>(max_motors);
    smot.listener = listener;
    dbg_register_assert_hook(smot_step_disable_all);
    stmotor_open_pins();
    smot_current_init();
    stmotor_cmd_init();
    register_power_driver();
    return SCANERR_NONE;
}

// Keeps a pointer to `config`, which therefore has to outlive the motor. Numbers are given in the
// order of the calls.
std::int8_t smot_step_create_motor(const smot_motor_config_t &config, smot_stop_check stop_check)
{
    DBG_ASSERT_TEXT("0", smot.created < std::ssize(smot.stmotors));
    DBG_ASSERT_TEXT_VALUE("0", config.stepper_block < std::size(blocks), config.stepper_block);
    auto number = static_cast<std::int8_t>(smot.created);
    stmotor_t &motor = smot.stmotors[number];
    motor.number = number;
    motor.config = &config;
    motor.base = blocks[config.stepper_block].base;
    motor.interrupt = blocks[config.stepper_block].interrupt;
    motor.dma_request = blocks[config.stepper_block].dma_request;
    motor.stop_check = stop_check;
    for (const stmotor_speed_t &speed : config.speeds)
        motor.tvt.push_back(speed.tvt);
    motor.speed = &config.speeds[smot_grey_300];  // for counting steps before the first move

    reset_block(motor);
    irq_attach_handler(motor.interrupt, irq_any_slot, stmotor_serve_interrupt, number);
    motor.write(step_interrupt_enable, 0);
    set_up_block(motor);
    tx_status status = tx_event_flags_create(motor.move_events, "move_events");
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    // Counted last: until the motor is fully set up, `stmotor_of()` refuses its number and a halt
    // passes over it.
    ++smot.created;
    return number;
}

// --- moves

void smot_step_move(std::int8_t number, std::uint8_t speed, std::uint32_t steps,
                    std::uint8_t direction, bool line_sync, std::uint32_t ls_start_pos)
{
    stmotor_t &motor = stmotor_of(number);
    if (speed >= motor.config->speeds.size())
        LOG_LINE(smot_log_id, LOG_ERR, "wrong dpi. stop!!!!!!!!!!!!!!!!!!!!!\n");
    DBG_ASSERT_TEXT_VALUE("0", speed < motor.config->speeds.size(), speed);

    // Has to come before the new speed and direction are set, because it counts the last steps of
    // the old move with the old ones.
    stmotor_halt(motor);
    // Flags of the old move would end a wait for the new one at once.
    smot_step_clear_events(number);
    motor.forward = direction == smot_forward;
    motor.speed = &motor.config->speeds[speed];
    stmotor_set_direction(number, motor.forward);
    stmotor_set_step_mode(number, motor.speed->microsteps);
    wait_for_current(motor, speed);
    smot_set_motor_enable(number, true);
    mechanics_sleep(settle_ticks);

    // From here on lengths are in microsteps: 5000 steps at 2 microsteps each are 10,000.
    motor.total = motor.speed->microsteps * steps;
    LOG_LINE(smot_log_id, LOG_DEBUG, " mt rel_move_steps=%ld \n", static_cast<long>(motor.total));
    motor.accel = stmotor_make_ramp(*motor.speed, true);
    motor.decel = stmotor_make_ramp(*motor.speed, false);
    write_tvt_table(motor, motor.tvt[speed]);
    split_move(motor);
    motor.line_sync = line_sync;
    motor.ls_start_pos = line_sync ? ls_start_pos : 0;
    start(motor);
}

// Doesn't sleep, so it can run in an interrupt. Under DMA the queued commands are skipped as far
// as the ramp down; otherwise the request is only noted in the motor.
void smot_step_begin_stop(std::int8_t number)
{
    stmotor_t &motor = stmotor_of(number);
    // The counter starts at 0 with each move, so this is the way since its start, and positive in
    // reverse too.
    std::uint32_t moved = stmotor_count_steps(motor);
    motor.stop_requested = true;
    if (smot.fed_by_dma)
        stmotor_skip_to_ramp_down(motor);
    if (number == smot_flatbed && smot.listener.paused_at)
        smot.listener.paused_at(static_cast<std::int32_t>(moved));
}

void smot_step_finish_stop(std::int8_t number)
{
    constexpr int longest_ramp_ticks = 50;
    stmotor_t &motor = stmotor_of(number);
    // Waits 50 ticks at most. A motor that still runs then is cut off by the halt below, and the
    // listener is told in either case.
    for (int i = 0; i < longest_ramp_ticks && !smot_step_is_stopped(number); ++i)
        mechanics_sleep(1);
    stmotor_halt(motor);
    if (smot.listener.stopped)
        smot.listener.stopped();
}

void smot_step_request_motor_stop(std::int8_t number)
{
    smot_step_begin_stop(number);
    smot_step_finish_stop(number);
}

void smot_step_set_abort(std::int8_t number, bool on)
{
    stmotor_of(number).set_bits(step_action, action_abort, on);
}

void smot_step_motor_off(std::int8_t number)
{
    DBG_ASSERT_TEXT("motor_id==1", number == smot_flatbed || number == smot_feeder);
    // Halting first counts the last steps, so the position stays right after the chip is off.
    stmotor_halt(stmotor_of(number));
    stmotor_set_enable(number, false);
    stmotor_set_step_mode(number, 1);
}

void smot_set_motor_enable(std::int8_t number, bool on)
{
    stmotor_set_enable(number, on);
    // The delay is used up by one enabling of the feeder. Later ones don't wait until
    // `smot_step_set_adf_raised()` asks again.
    if (on && number == smot_feeder && smot.adf_is_raised) {
        smot.adf_is_raised = false;
        cpu_spin_delay_usec(adf_raise_usec);
        LOG_LINE(smot_log_id, LOG_DEBUG, "[smot]adf raised\n");
    }
}

void smot_step_stop_now(std::int8_t number)
{
    stmotor_t &motor = stmotor_of(number);
    // Comes first, so that the handler can't feed another command while the motor is being halted.
    irq_disable(motor.interrupt);
    motor.write(step_setup_14, setup_14_value);
    smot_step_motor_off(number);
}

bool smot_step_is_stopped(std::int8_t number)
{
    constexpr std::uint32_t busy_bits = 7;
    const stmotor_t &motor = stmotor_of(number);
    // The driver's state and the block itself must both be at rest. A motor that has never moved
    // counts as stopped.
    return (motor.state == stmotor_holding || motor.state == stmotor_created) && !motor.busy &&
           (motor.read(step_busy) & busy_bits) == 0;
}

void stmotor_halt(stmotor_t &motor)
{
    // Must come before the counter is cleared, or the steps since the last count would be lost.
    stmotor_count_steps(motor);
    motor.write(step_control, 0);
    motor.write(step_action, action_reset_queue | action_clear_counter);
    // Clears every action bit, also an abort or a queue reset that a caller had switched on.
    motor.write(step_action, 0);
    // Matches the cleared counter; an old value here would show up as a false distance at the next
    // count.
    motor.last_count = 0;
    motor.busy = false;
    motor.state = stmotor_holding;
}

// --- where it is

std::uint32_t stmotor_count_steps(stmotor_t &motor)
{
    // A stop can begin in an interrupt and count there too. Without the guard the same steps could
    // be added twice.
    irq_guard masked;
    std::uint32_t counter = motor.read(step_counter) & counter_bits;
    // In reverse the counter runs down from 0: after 5 microsteps it reads 0xFFFFFB, which becomes
    // 5.
    std::uint32_t count = motor.forward ? counter : (0 - counter) & counter_bits;
    // The mask carries the difference over a wrap: from 0xFFFFF0 to 0x000010 is 32. Three
    // microsteps at 2 a step are 12 eighths, or 1.5 steps. Two counts must lie less than 2^24
    // microsteps apart.
    std::int64_t eighths =
        std::int64_t{(count - motor.last_count) & counter_bits} * 8 / motor.speed->microsteps;
    motor.last_count = count;
    motor.eighths += motor.forward ? eighths : -eighths;
    return count;
}

std::int32_t smot_step_get_position(std::int8_t number)
{
    stmotor_t &motor = stmotor_of(number);
    stmotor_count_steps(motor);
    return static_cast<std::int32_t>(motor.eighths >> 3);  // rounded down, below 0 too
}

std::int8_t smot_step_set_position(std::int8_t number, std::int32_t position)
{
    stmotor_t &motor = stmotor_of(number);
    // Takes in the steps made so far, so that they aren't added to the new position later.
    stmotor_count_steps(motor);
    motor.eighths = std::int64_t{position} * 8;
    return number;
}

// --- events

std::uint32_t smot_step_wait_events(std::int8_t number, std::uint32_t flags)
{
    std::uint32_t actual;
    // Any one of the flags ends the wait, and those asked for are cleared as it returns. Others
    // may be set too, so the result is masked.
    tx_status status = tx_event_flags_get(stmotor_of(number).move_events, flags, TX_OR_CLEAR,
                                          &actual, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    return actual & flags;
}

void smot_step_set_events(std::int8_t number, std::uint32_t flags)
{
    tx_event_flags_set(stmotor_of(number).move_events, flags, TX_OR);
}

void smot_step_clear_events(std::int8_t number)
{
    tx_event_flags_set(stmotor_of(number).move_events, 0, TX_AND);
}

std::uint32_t smot_step_get_events(std::int8_t number)
{
    // Looks without waiting and clears nothing, so a later wait still finds the flags.
    std::uint32_t flags = stmotor_of(number).move_events.flags;
    LOG_LINE(smot_log_id, LOG_DEBUG, "mt flags=%d\n", flags);
    return flags;
}

// --- settings

void smot_step_set_line_sync(std::int8_t number, bool enable, std::uint32_t ls_incr)
{
    // The register holds the increment less one. 0 would wrap round and be stored as the largest
    // increment.
    DBG_ASSERT_TEXT("ls_incr>0", ls_incr > 0);
    stmotor_of(number).write(step_line_sync, (enable ? line_sync_on : 0) |
                                                 ((ls_incr - 1) & line_sync_increment_bits));
}

void smot_step_set_queue_reset(std::int8_t number, bool on)
{
    stmotor_of(number).set_bits(step_action, action_reset_queue, on);
}

void smot_step_set_cdma_mode(std::uint8_t value)
{
    // Read when a move starts and again when it is asked to stop, so change it only between moves.
    smot.fed_by_dma = value != 0;
}

void smot_step_set_adf_raised(std::uint8_t value)
{
    smot.adf_is_raised = value != 0;
}
