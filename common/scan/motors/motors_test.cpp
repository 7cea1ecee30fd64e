/*
 * Runs the scanner's motors on a simulated board and compares the place that the driver counts
 * with the place where the simulated carriage is. The table of speeds checks the motors against
 * the sensor's line times. The other cases start moves, let simulated time pass with `run_for` or
 * `wait_until`, then stop or wait and compare. The last two call the planner and the ramp maker
 * directly, and start no motor. The carriage is put in place by lines but read in steps, so cases
 * that start away from home multiply by `steps_per_line`.
 */
#include <numeric>

#include "common/scan/motors/motors_fixture.h"
#include "common/scan/motors/stepper_motor.h"
#include "kits/kernel/start.h"
#include "machine/core/bus.h"
#include "machine/core/core.h"

namespace {

// In the first row of the table a line takes 84 x 64 x 32 x 4 ns = 688,128 ns. The colour row at
// the same dpi takes three times as long, so its motor has to run at a third of the speed.
struct speed_case {
    const char *name;
    std::int8_t motor;
    std::uint8_t speed;
    double dpi;
    // A line takes sclkper x pixper x 32 / 250 MHz. A row has one line, or three in colour.
    unsigned sclkper, pixper, lines;
};

// `name` becomes part of the test's name, so it must be unique and hold only letters, digits and
// underscores.
constexpr speed_case speed_cases[] = {
    {"flatbed_grey_300", smot_flatbed, smot_grey_300, 300, 84, 64, 1},
    {"flatbed_colour_300", smot_flatbed, smot_colour_300, 300, 84, 64, 3},
    {"flatbed_grey_600", smot_flatbed, smot_grey_600, 600, 165, 64, 1},
    {"flatbed_colour_600", smot_flatbed, smot_colour_600, 600, 165, 56, 3},
    {"flatbed_grey_1200", smot_flatbed, smot_grey_1200, 1200, 327, 64, 1},
    {"flatbed_colour_1200", smot_flatbed, smot_colour_1200, 1200, 327, 64, 3},
    {"feeder_grey_300", smot_feeder, smot_grey_300, 300, 84, 60, 1},
    {"feeder_colour_300", smot_feeder, smot_colour_300, 300, 84, 64, 3},
    {"feeder_grey_600", smot_feeder, smot_grey_600, 600, 165, 64, 1},
    {"feeder_colour_600", smot_feeder, smot_colour_600, 600, 165, 64, 3},
};

// The count sits above the flag bits of the word, so the shift alone drops them.
std::uint32_t get_steps(const stmotor_command_t &command)
{
    return command.word >> command_steps_shift;
}

// Moves are made of whole blocks, so they may end a block beside the place that was asked for. The
// simulated carriage adds its rounding.
constexpr std::int32_t block_and_rounding = block_steps + 1;

// The steps of all commands but those that let the motor hold.
std::uint32_t count_steps(const std::vector<stmotor_command_t> &commands)
{
    // A hold has a count in the same bits, but there it is a time. Adding it would make the
    // distance too long.
    return std::accumulate(commands.begin(), commands.end(), 0u, [](std::uint32_t sum, auto &each) {
        return sum + (each.word & command_step ? get_steps(each) : 0);
    });
}

}  // namespace

class ScanSpeeds : public motors_fixture, public testing::WithParamInterface<speed_case> {};
INSTANTIATE_TEST_SUITE_P(, ScanSpeeds, testing::ValuesIn(speed_cases),
                         [](auto &info) { return std::string{info.param.name}; });

TEST_P(ScanSpeeds, match_their_line_times)
{
    const speed_case &given = GetParam();
    double steps_per_inch =
        given.motor == smot_flatbed ? carriage_steps_per_inch : paper_steps_per_inch;
    // The move must outlast the first second and the measured rows, or its ramp down would spoil
    // the result. The fastest speed, the flatbed's grey 300, needs about 93,000 + 64,000 steps.
    smot_step_move(given.motor, given.speed, 250'000, smot_forward);
    board.run_for(1s);  // the ramp is over

    constexpr int rows = 1000;
    constexpr unsigned clock_ns = 4;
    auto row_time =
        std::chrono::nanoseconds{given.sclkper * given.pixper * 32 * clock_ns * given.lines};
    std::int32_t before = smot_step_get_position(given.motor);
    board.run_for(row_time * rows);
    double moved = smot_step_get_position(given.motor) - before;
    EXPECT_NEAR(moved / steps_per_inch * given.dpi, rows, 0.0025 * rows);
}

class ScanMotors : public motors_fixture {};

TEST_F(ScanMotors, bring_the_carriage_exactly_home)
{
    board.scanner().put_carriage(3000);
    smot_step_move(smot_flatbed, smot_colour_300, 288'000, smot_reverse);
    EXPECT_EQ(smech_FB_Backhome_for_stop(), SCANERR_NONE);
    constexpr std::uint32_t both = smot_event_stop_check | smot_event_ended;
    // The wait returns as soon as one flag is set, so getting both back shows that both were set
    // by then.
    EXPECT_EQ(smot_step_wait_events(smot_flatbed, both), both);
    EXPECT_EQ(carriage(), 0);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
}

TEST_F(ScanMotors, give_up_on_a_carriage_that_is_stuck)
{
    board.scanner().put_carriage(3000);
    board.scanner().set_carriage_broken(true);
    // At 64 steps in 2.06 ms, 100,000 steps take about 3.2 s, so the motor is still running when
    // the wait of 3 s gives up.
    smot_step_move(smot_flatbed, smot_colour_300, 100'000, smot_reverse);
    EXPECT_EQ(smot_step_wait_fb_home(), SCANERR_HARDWARE);
    // The stop check's flag would mean that the carriage had come home, so it has to be missing.
    EXPECT_EQ(smot_step_get_events(smot_flatbed), smot_event_ended);
}

TEST_F(ScanMotors, know_their_place_through_ramps_stops_and_turns)
{
    struct {
        std::uint8_t speed, direction;
        std::chrono::milliseconds time;
    } moves[] = {{smot_grey_300, smot_forward, 300ms},    {smot_colour_600, smot_reverse, 200ms},
                 {smot_colour_300, smot_forward, 70ms},   {smot_grey_600, smot_reverse, 100ms},
                 {smot_colour_1200, smot_forward, 900ms}, {smot_grey_300, smot_forward, 30ms}};
    constexpr std::int32_t start_line = 1000;
    board.scanner().put_carriage(start_line);
    // The place is set once, before both loops. An error in one move is carried into the next, and
    // the limit of 2 steps has to hold for all twelve stops.
    smot_step_set_position(smot_flatbed, start_line * steps_per_line);
    for (std::uint8_t fed_by_dma : {1, 0}) {
        smot_step_set_cdma_mode(fed_by_dma);
        for (const auto &move : moves) {
            smot_step_move(smot_flatbed, move.speed, 60'000, move.direction);
            board.run_for(move.time);
            double before = carriage();
            smot_step_request_motor_stop(smot_flatbed);
            EXPECT_NE(carriage(), before);  // it slowed down
            EXPECT_NEAR(smot_step_get_position(smot_flatbed), carriage(), 2);
            double stopped = carriage();
            // The motor must already stand when the stop returns, so more time may not change its
            // place.
            board.run_for(100ms);
            EXPECT_EQ(carriage(), stopped);
        }
    }
    EXPECT_EQ(machine::misuse_count(), 0);
}

// The lengths include nothing at all and 10 steps, which at 2 microsteps a step are 20 microsteps,
// less than one block of 32. Row 0 is tried as well, though no scan uses it.
TEST_F(ScanMotors, end_a_move_where_it_was_to_end)
{
    for (std::uint8_t fed_by_dma : {1, 0}) {
        smot_step_set_cdma_mode(fed_by_dma);
        for (std::uint8_t speed = 0; speed <= smot_colour_1200; ++speed) {
            for (std::uint32_t steps : {0, 10, 3000, 20'000}) {
                constexpr std::int32_t start_line = 200;
                // Each round moves the simulated carriage but doesn't tell the driver, so only
                // `carriage()` can be compared here, not the driver's position.
                board.scanner().put_carriage(start_line);
                smot_step_move(smot_flatbed, speed, steps, smot_forward);
                EXPECT_TRUE(
                    board.wait_until([] { return smot_step_is_stopped(smot_flatbed); }, 30s));
                EXPECT_NEAR(carriage(), start_line * steps_per_line + steps, block_and_rounding)
                    << int{speed} << " " << steps;
            }
        }
    }
    EXPECT_EQ(machine::misuse_count(), 0);
}

TEST_F(ScanMotors, start_the_lines_after_the_ramp_and_the_lines_to_skip)
{
    std::vector<double> starts;
    board.scanner().on_line_sync([&](machine::scan_motor motor) {
        EXPECT_EQ(motor, machine::scan_motor::flatbed);
        starts.push_back(carriage());
    });
    // This is 312.5 blocks, so the lines can't begin exactly there, and the check allows one
    // block.
    constexpr std::uint32_t skip = 10'000;
    smot_step_move(smot_flatbed, smot_grey_300, 60'000, smot_forward, true, skip);
    board.run_for(1s);
    smot_step_request_motor_stop(smot_flatbed);
    // The sync may be given once only: later commands carry it just when repeats are switched on.
    ASSERT_EQ(starts.size(), 1);
    const std::uint32_t ramp = smot_flatbed_config.speeds[smot_grey_300].ramp_up * block_steps;
    EXPECT_NEAR(starts[0], ramp + skip, block_steps);
}

TEST_F(ScanMotors, begin_to_stop_in_an_interrupt)
{
    smot_step_move(smot_flatbed, smot_grey_600, 100'000, smot_forward, true);
    board.run_for(1s);
    std::int32_t begun = 0;
    // Only the first half of the stop fits in an interrupt. The second half sleeps while the ramp
    // runs, so the test's thread calls it.
    machine::interrupt([&] {
        tx_irq_enter();
        begun = smot_step_get_position(smot_flatbed);
        smot_step_begin_stop(smot_flatbed);
        tx_irq_leave();
    });
    // A millisecond is too short for the ramp down. The motor still turns, and the listener must
    // not have been told yet.
    board.run_for(1ms);
    constexpr int microsteps = 2;  // in a step, at this speed
    // `begun` is in whole steps, and the motor went on until its microsteps were counted.
    constexpr int most_uncounted = 2 * microsteps;
    // The position is rounded down to whole steps: 100 can stand for 200 or for 201 microsteps.
    EXPECT_NEAR(paused_at, microsteps * begun, most_uncounted);
    EXPECT_FALSE(smot_step_is_stopped(smot_flatbed));
    EXPECT_EQ(stops, 0);
    smot_step_finish_stop(smot_flatbed);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
    EXPECT_EQ(stops, 1);
    const std::uint32_t ramp = smot_flatbed_config.speeds[smot_grey_600].ramp_down * block_steps;
    // The ramp is in microsteps and the carriage's place in steps, hence the division.
    EXPECT_NEAR(carriage(), begun + ramp / microsteps, block_and_rounding);
}

TEST_F(ScanMotors, stop_at_once_without_current_and_go_on_from_there)
{
    smot_step_move(smot_flatbed, smot_grey_300, 100'000, smot_forward);
    board.run_for(300ms);
    // The abort ends only the running command; switching off then empties the queue. It also
    // clears the abort bit, so the next move needs no call to take it back.
    smot_step_set_abort(smot_flatbed, true);
    smot_step_motor_off(smot_flatbed);
    double stopped = carriage();
    board.run_for(100ms);
    EXPECT_EQ(carriage(), stopped);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
    smot_step_move(smot_flatbed, smot_grey_600, 5000, smot_forward);
    EXPECT_TRUE(board.wait_until([] { return smot_step_is_stopped(smot_flatbed); }));
    EXPECT_NEAR(carriage(), stopped + 5000, block_and_rounding);
    EXPECT_NEAR(smot_step_get_position(smot_flatbed), carriage(), 2);
}

TEST_F(ScanMotors, feed_paper_without_end_until_they_are_stopped)
{
    // Sets the default, so that the case holds whatever limit was set before.
    smot_step_set_long_move_limit(smot_endless_steps);
    smot_step_move(smot_feeder, smot_colour_300, smot_endless_steps, smot_reverse, true);
    board.run_for(30s);
    // Reverse feeds paper in and counts down. 400,000 steps are about 41 inches of paper.
    EXPECT_LT(smot_step_get_position(smot_feeder), -400'000);
    EXPECT_FALSE(smot_step_is_stopped(smot_feeder));
    smot_step_request_motor_stop(smot_feeder);
    EXPECT_TRUE(smot_step_is_stopped(smot_feeder));
}

TEST_F(ScanMotors, are_switched_off_by_a_halt)
{
    smot_step_move(smot_flatbed, smot_grey_300, 100'000, smot_forward);
    board.run_for(300ms);
    // EXPECT_EXIT runs this in a child process, so the halt doesn't end the test program. The halt
    // action turns what it sees into an exit status: `halt_status` if the carriage stands and the
    // enable pin is low, otherwise 1.
    auto halt = [&] {
        machine::set_halt_action([&] {
            constexpr unsigned enable_pin = 18;  // of the flatbed's chip
            bool stands = !board.scanner().moves() && !board.pins().get({GPIO_BANK_D, enable_pin});
            _exit(stands ? halt_status : 1);
        });
        smot_step_set_line_sync(smot_flatbed, true, 0);  // halts: an increment is 1 at least
    };
    EXPECT_EXIT(halt(), testing::ExitedWithCode(halt_status), "");
}

TEST_F(ScanMotors, plan_a_move_in_few_commands)
{
    // The fields are filled in by hand, in microsteps, as a move would do it. The ramp up ends at
    // 125 x 32 = 4000, and the ramp down begins at 10,000 - 25 x 32 = 9200.
    stmotor_t &motor = stmotor_of(smot_flatbed);
    motor.speed = &smot_flatbed_config.speeds[smot_grey_300];
    motor.accel = stmotor_make_ramp(*motor.speed, true);
    motor.decel = stmotor_make_ramp(*motor.speed, false);
    constexpr std::uint32_t up_blocks = 125, down_blocks = 25;
    motor.total = 10'000;
    motor.up_end = up_blocks * block_steps;
    motor.down_start = motor.total - down_blocks * block_steps;
    std::vector<stmotor_command_t> commands = stmotor_plan_move(motor);
    // One command makes the 5200 steps between the ramps, in whole blocks. So the ramp down has
    // less than its last block left, for which the motor holds. It holds once more after the move.
    constexpr std::uint32_t at_speed = 5216, slow_blocks = down_blocks - 1, holds = 2;
    // That is 125 + 1 + 24 + 2 = 152 commands. They step 4000 + 5216 + 768 = 9984 microsteps, 16
    // short of the total.
    EXPECT_EQ(commands.size(), up_blocks + 1 + slow_blocks + holds);
    EXPECT_EQ(count_steps(commands), motor.up_end + at_speed + slow_blocks * block_steps);
    EXPECT_EQ(motor.cruise_ends.back(), motor.up_end + at_speed);

    // The lines begin with a block of their own. The steps before it come in whole blocks, too.
    motor.line_sync = true;
    motor.ls_start_pos = 1000;
    commands = stmotor_plan_move(motor);
    // 1000 / 32 is 31.25, so 31 whole blocks, or 992 microsteps, come before the command that
    // starts the lines.
    const stmotor_command_t &skip = commands[up_blocks], &first_lines = commands[up_blocks + 1];
    EXPECT_EQ(get_steps(skip), 992);
    EXPECT_EQ(get_steps(first_lines), block_steps);
    EXPECT_TRUE(first_lines.word & command_line_sync);
}

TEST_F(ScanMotors, have_ramps_of_constant_acceleration_through_the_known_periods)
{
    const stmotor_speed_t &speed = smot_flatbed_config.speeds[smot_grey_300];
    auto up = stmotor_make_ramp(speed, true);
    EXPECT_EQ(up.size(), speed.ramp_up);
    for (const stmotor_ramp_point_t &known : speed.up_points)
        EXPECT_EQ(up[known.block], known.period);
    // Under constant acceleration the square of the speed grows evenly with distance, and the
    // speed is one over the period. Blocks are equal distances, so any ten of them must add the
    // same amount.
    auto squared_speed = [&](std::size_t i) { return 1e12 / up[i] / up[i]; };
    EXPECT_NEAR(squared_speed(60) - squared_speed(50), squared_speed(110) - squared_speed(100),
                2000);
    // This speed has a ramp in name only: both of its blocks already run at the target period.
    const std::uint32_t only_period = smot_flatbed_config.speeds[smot_colour_1200].pwm_p_target;
    EXPECT_EQ(stmotor_make_ramp(smot_flatbed_config.speeds[smot_colour_1200], true),
              (std::vector{only_period, only_period}));
}
