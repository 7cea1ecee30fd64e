#include <numeric>

#include "common/scan/motors/motors_fixture.h"
#include "common/scan/motors/stepper_motor.h"
#include "kits/kernel/start.h"
#include "machine/core/bus.h"
#include "machine/core/core.h"

namespace {

struct speed_case {
    const char *name;
    std::int8_t motor;
    std::uint8_t speed;
    double dpi;
    // A row takes sclkper x pixper x 32 / 250 MHz, and in colour three times that.
    unsigned sclkper, pixper, lines;
};

// Steps of the flatbed's motor in a line of 1/600 inch: put_carriage() takes lines.
constexpr int steps_per_line = 32;

constexpr speed_case speed_cases[] = {
    {"flatbed_grey_300", smot_flatbed, 1, 300, 84, 64, 1},
    {"flatbed_colour_300", smot_flatbed, 2, 300, 84, 64, 3},
    {"flatbed_grey_600", smot_flatbed, 3, 600, 165, 64, 1},
    {"flatbed_colour_600", smot_flatbed, 4, 600, 165, 56, 3},
    {"flatbed_grey_1200", smot_flatbed, 5, 1200, 327, 64, 1},
    {"flatbed_colour_1200", smot_flatbed, 6, 1200, 327, 64, 3},
    {"feeder_grey_300", smot_feeder, 1, 300, 84, 60, 1},
    {"feeder_colour_300", smot_feeder, 2, 300, 84, 64, 3},
    {"feeder_grey_600", smot_feeder, 3, 600, 165, 64, 1},
    {"feeder_colour_600", smot_feeder, 4, 600, 165, 64, 3},
};

std::uint32_t steps_of(const std::vector<stmotor_command_t> &commands)
{
    return std::accumulate(commands.begin(), commands.end(), 0u, [](std::uint32_t sum, auto &each) {
        return sum + (each.word & command_step ? each.word >> 16 : 0);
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
    smot_step_move(given.motor, given.speed, 250'000, smot_forward, false, 0);
    board.run_for(1s);  // the ramp is over

    constexpr int rows = 1000;
    auto row_time = std::chrono::nanoseconds{given.sclkper * given.pixper * 32 * 4 * given.lines};
    std::int32_t before = smot_step_get_position(given.motor);
    board.run_for(row_time * rows);
    double moved = smot_step_get_position(given.motor) - before;
    EXPECT_NEAR(moved / steps_per_inch * given.dpi, rows, 0.0025 * rows);
}

class ScanMotors : public motors_fixture {};

TEST_F(ScanMotors, bring_the_carriage_exactly_home)
{
    board.scanner().put_carriage(3000);
    smot_step_move(smot_flatbed, 2, 288'000, smot_reverse, false, 0);
    EXPECT_EQ(smech_FB_Backhome_for_stop(), 0);
    constexpr std::uint32_t both = smot_event_stop_check | smot_event_ended;
    EXPECT_EQ(smot_step_wait_events(smot_flatbed, both), both);
    EXPECT_EQ(carriage(), 0);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
}

TEST_F(ScanMotors, give_up_on_a_carriage_that_is_stuck)
{
    board.scanner().put_carriage(3000);
    board.scanner().set_carriage_broken(true);
    smot_step_move(smot_flatbed, 2, 100'000, smot_reverse, false, 0);
    constexpr int still_moves = -7;
    EXPECT_EQ(smot_step_wait_fb_home(), still_moves);
    EXPECT_EQ(smot_step_get_events(smot_flatbed), smot_event_ended);
}

TEST_F(ScanMotors, know_their_place_through_ramps_stops_and_turns)
{
    struct {
        std::uint8_t speed, direction;
        std::chrono::milliseconds time;
    } moves[] = {{1, smot_forward, 300ms}, {4, smot_reverse, 200ms}, {2, smot_forward, 70ms},
                 {3, smot_reverse, 100ms}, {6, smot_forward, 900ms}, {1, smot_forward, 30ms}};
    board.scanner().put_carriage(1000);
    smot_step_set_position(smot_flatbed, 1000 * steps_per_line);
    for (std::uint8_t fed_by_dma : {1, 0}) {
        smot_step_set_cdma_mode(fed_by_dma);
        for (const auto &move : moves) {
            smot_step_move(smot_flatbed, move.speed, 60'000, move.direction, false, 0);
            board.run_for(move.time);
            double before = carriage();
            smot_step_request_motor_stop(smot_flatbed);
            EXPECT_NE(carriage(), before);  // it slowed down
            EXPECT_NEAR(smot_step_get_position(smot_flatbed), carriage(), 2);
            double stopped = carriage();
            board.run_for(100ms);
            EXPECT_EQ(carriage(), stopped);
        }
    }
    EXPECT_EQ(machine::misuse_count(), 0);
}

TEST_F(ScanMotors, end_a_move_where_it_was_to_end)
{
    for (std::uint8_t fed_by_dma : {1, 0}) {
        smot_step_set_cdma_mode(fed_by_dma);
        for (std::uint8_t speed = 0; speed <= 6; ++speed) {
            for (std::uint32_t steps : {0, 10, 3000, 20'000}) {
                board.scanner().put_carriage(200);
                smot_step_move(smot_flatbed, speed, steps, smot_forward, false, 0);
                EXPECT_TRUE(
                    board.wait_until([] { return smot_step_is_stopped(smot_flatbed); }, 30s));
                EXPECT_NEAR(carriage(), 200 * steps_per_line + steps, 40)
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
    smot_step_move(smot_flatbed, 1, 60'000, smot_forward, true, 10'000);
    board.run_for(1s);
    smot_step_request_motor_stop(smot_flatbed);
    ASSERT_EQ(starts.size(), 1);
    constexpr unsigned ramp = 125 * block_steps;  // at speed 1
    EXPECT_NEAR(starts[0], ramp + 10'000, block_steps);
}

// At speed 3 a step has two microsteps, and the ramp down 50 blocks of them.
TEST_F(ScanMotors, begin_to_stop_in_an_interrupt)
{
    smot_step_move(smot_flatbed, 3, 100'000, smot_forward, true, 0);
    board.run_for(1s);
    std::int32_t begun = 0;
    machine::interrupt([&] {
        tx_irq_enter();
        begun = smot_step_get_position(smot_flatbed);
        smot_step_begin_stop(smot_flatbed);
        tx_irq_leave();
    });
    board.run_for(1ms);
    EXPECT_NEAR(paused_at, 2 * begun, 4);
    EXPECT_FALSE(smot_step_is_stopped(smot_flatbed));
    EXPECT_EQ(stops, 0);
    smot_step_finish_stop(smot_flatbed);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
    EXPECT_EQ(stops, 1);
    EXPECT_NEAR(carriage(), begun + 50 * block_steps / 2, 40);
}

TEST_F(ScanMotors, stop_at_once_without_current_and_go_on_from_there)
{
    smot_step_move(smot_flatbed, 1, 100'000, smot_forward, false, 0);
    board.run_for(300ms);
    smot_step_set_abort(smot_flatbed, true);
    smot_step_motor_off(smot_flatbed);
    double stopped = carriage();
    board.run_for(100ms);
    EXPECT_EQ(carriage(), stopped);
    EXPECT_TRUE(smot_step_is_stopped(smot_flatbed));
    smot_step_move(smot_flatbed, 3, 5000, smot_forward, false, 0);
    EXPECT_TRUE(board.wait_until([] { return smot_step_is_stopped(smot_flatbed); }));
    EXPECT_NEAR(carriage(), stopped + 5000, 32);
    EXPECT_NEAR(smot_step_get_position(smot_flatbed), carriage(), 2);
}

TEST_F(ScanMotors, feed_paper_without_end_until_they_are_stopped)
{
    smot_step_set_long_move_limit(smot_endless_steps);
    smot_step_move(smot_feeder, 2, smot_endless_steps, smot_reverse, true, 20);
    board.run_for(30s);
    EXPECT_LT(smot_step_get_position(smot_feeder), -400'000);
    EXPECT_FALSE(smot_step_is_stopped(smot_feeder));
    smot_step_request_motor_stop(smot_feeder);
    EXPECT_TRUE(smot_step_is_stopped(smot_feeder));
}

TEST_F(ScanMotors, are_switched_off_by_a_halt)
{
    smot_step_move(smot_flatbed, 1, 100'000, smot_forward, false, 0);
    board.run_for(300ms);
    constexpr machine::pin flatbed_enable{GPIO_BANK_D, 18};
    auto halt = [&] {
        machine::set_halt_action([&] {
            bool stands = !board.scanner().moves() && !board.pins().get(flatbed_enable);
            _exit(stands ? halt_status : 1);
        });
        smot_step_set_line_sync(smot_flatbed, true, 0);  // halts: increments begin with 1
    };
    EXPECT_EXIT(halt(), testing::ExitedWithCode(halt_status), "");
}

TEST_F(ScanMotors, plan_a_move_in_few_commands)
{
    stmotor_t &motor = stmotor_of(smot_flatbed);
    motor.speed = &smot_flatbed_config.speeds[1];
    motor.accel = stmotor_make_ramp(*motor.speed, true);
    motor.decel = stmotor_make_ramp(*motor.speed, false);
    motor.total = 10'000;
    motor.up_end = 4000;
    motor.down_start = 9200;
    std::vector<stmotor_command_t> commands = stmotor_plan_move(motor);
    // 125 to speed up, one at speed, 24 to slow down, and two that hold. Each moves by whole blocks
    // of 32 steps, so the 5200 steps at speed become 5216, and the last 16 aren't taken.
    EXPECT_EQ(commands.size(), 152);
    EXPECT_EQ(steps_of(commands), 9984);
    EXPECT_EQ(motor.cruise_ends.back(), 4000 + 5216);

    // The lines begin with a command of their own, after the steps to skip.
    motor.line_sync = true;
    motor.ls_start_pos = 1000;
    commands = stmotor_plan_move(motor);
    EXPECT_EQ(commands[125].word >> 16, 992);
    EXPECT_EQ(commands[126].word >> 16, 32);
    EXPECT_TRUE(commands[126].word & command_line_sync);
}

TEST_F(ScanMotors, have_ramps_of_constant_acceleration_through_the_known_periods)
{
    auto up = stmotor_make_ramp(smot_flatbed_config.speeds[1], true);
    EXPECT_EQ(up.size(), 125);
    EXPECT_EQ(up[3], 3668);  // this one and the last stand in motor_config.cpp
    EXPECT_EQ(up.back(), 701);
    auto squared_speed = [&](std::size_t i) { return 1e12 / up[i] / up[i]; };
    EXPECT_NEAR(squared_speed(60) - squared_speed(50), squared_speed(110) - squared_speed(100),
                2000);
    EXPECT_EQ(stmotor_make_ramp(smot_flatbed_config.speeds[6], true), (std::vector{164u, 164u}));
}
