// print_engine_test.cpp: the model gives a right sheet only to firmware that does everything right.
// The tests play that firmware, on the bare registers.
#include "machine/engine/print_engine.h"

#include "kits/board/bus.h"
#include "machine/operator/operator.h"
#include "testing/board_fixture.h"

namespace {

constexpr std::uint32_t laser_control = 0xF9251000, timer_control = 0xF9801000;
constexpr std::uint32_t pwm_enable = 0xF9804000, pwm_blocks = pwm_enable + 0x100,
                        pwm_block_size = 0x100;
constexpr std::uint32_t mirror_on = 1, diode_on = 2;

constexpr std::uint32_t drive_control = 0xF9803000, drive_rate = drive_control + 0x04,
                        drive_width = drive_control + 0x0C, drive_length = drive_control + 0x10;
constexpr std::uint32_t video_control = 0xF9253000, video_left = video_control + 0x0C,
                        video_top = video_control + 0x10, video_width = video_control + 0x14,
                        video_rows = video_control + 0x18, video_toner = video_control + 0x1C,
                        video_queue = video_control + 0x800;

constexpr std::uint32_t bank_b = 0xF8040000, bank_d = 0xF8042000;
constexpr std::uint32_t pin_output = 0x04, pin_direction = 0x08;
constexpr unsigned pick_pin = 20, high_voltage_pin = 22, heater_pin = 7;

constexpr std::chrono::microseconds slice = 500us;  // 50 ms of the mechanism, at the default speed
// At 50 ms a slice, heating gets 8.5 s of the mechanism's time and printing 4 s. At 90 mm a second
// the paper could move 360 mm in that, more than twice the length of an A6 sheet.
constexpr unsigned slices_to_heat = 170, slices_to_print = 80;
constexpr double fixing_celsius = 180, too_cold_celsius = 160;

// A black rectangle, and its place on the sheet.
constexpr unsigned black_rows = 8, row_dots = 32, left = 100, top = 200;
// In dots, 15 mm are 354, so arm_video() writes 354 + 200 = 554 to have the rectangle begin on row
// 200 of the sheet.
constexpr unsigned sensor_to_transfer = machine::dots_of_mm(15);
constexpr unsigned charge_block = 3, transfer_block = 4, developer_block = 5;

// What the firmware forgets.
enum class omitted { nothing, laser, enable_pin, one_supply, heat, data };

// The masks leave the bank's other pins alone: bank_b holds the high voltage as well as the pick
// pin, and a pick must not switch the voltage off.
void set_pin(std::uint32_t bank, unsigned pin, bool high)
{
    bus_write_bits(bank + pin_direction, 1u << pin, ~0u);
    bus_write_bits(bank + pin_output, 1u << pin, high ? ~0u : 0);
}

}  // namespace

// The fixture is itself the output bin, so a test sees the very sheet that the engine hands over,
// and decides with bin_is_blocked whether it may leave.
class EngineModel : public board_test, private machine::output_bin {
protected:
    EngineModel() { board.engine().connect(this); }

    // Regulates the fuser meanwhile.
    void run(unsigned slices, double celsius)
    {
        // The heater is switched anew before each slice, so the pin is at most one slice behind
        // the temperature.
        for (; slices > 0; --slices) {
            set_pin(bank_d, heater_pin, board.engine().fuser().celsius() < celsius);
            board.run_for(slice);
        }
    }

    // Laser, voltages and heat come first, then the video block and the drive, and the pick last,
    // because the sheet is on its way from there on. The omitted step is skipped or, for the heat,
    // done at 160 instead of 180 degrees.
    void print(omitted step)
    {
        double celsius = step == omitted::heat ? too_cold_celsius : fixing_celsius;
        bus_write32(laser_control, step == omitted::laser ? mirror_on : mirror_on | diode_on);
        set_pin(bank_b, high_voltage_pin, step != omitted::enable_pin);
        // The condition is itself the value written, 1 or 0. It is 0 only for the developer's
        // block under one_supply.
        for (unsigned block : {charge_block, transfer_block, developer_block})
            bus_write32(pwm_blocks + pwm_block_size * block,
                        block != developer_block || step != omitted::one_supply);
        bus_write32(pwm_enable, ~0u);  // enables all blocks that are on
        run(slices_to_heat, celsius);

        arm_video(step != omitted::data);
        bus_write32(drive_width, machine::dots_of_mm(105));  // A6
        bus_write32(drive_length, machine::dots_of_mm(148));
        bus_write32(drive_rate, machine::dots_of_mm(90));  // in a second
        bus_write32(drive_control, 1);
        set_pin(bank_b, pick_pin, true);
        // Without data the mechanism stands still, as the firmware may only be late. The slices
        // below would be used up by that wait and leave no time for the sheet to come out.
        if (step == omitted::data)
            board.run_for(5s);  // so long the mechanism waits
        run(slices_to_print, celsius);
    }

    std::shared_ptr<const machine::sheet> printed;
    bool bin_is_blocked = false;

private:
    static void arm_video(bool with_data)
    {
        // Static, because the video block gets only addresses and may read from them after this
        // function has returned.
        static const std::uint32_t black = ~0u;
        constexpr std::uint32_t stride = 0;  // all rows are the same word
        static const std::uint32_t descriptor[] = {bus_address(&black), stride, black_rows};
        bus_write32(video_left, left);
        bus_write32(video_top, sensor_to_transfer + top);
        bus_write32(video_width, row_dots);
        bus_write32(video_rows, black_rows);
        if (with_data)
            bus_write32(video_queue, bus_address(descriptor));
        bus_write32(video_control, 1);
    }

    // Keeps the sheet here and not in take(), so that it can be examined whether or not the bin
    // accepts it. There is nothing to encode, so ready() is called at once.
    void prepare(std::shared_ptr<const machine::sheet> next, std::function<void()> ready) override
    {
        printed = next;
        ready();
    }
    bool take() override { return !bin_is_blocked; }
};

TEST_F(EngineModel, prints_when_everything_is_right)
{
    print(omitted::nothing);
    ASSERT_EQ(board.engine().path().sheets_delivered(), 1);
    // 8 rows of 32 dots make 256. The first and the last dot, (100, 200) and (131, 207), show that
    // the rectangle is also in its place.
    EXPECT_EQ(printed->toner(), black_rows * row_dots);
    EXPECT_EQ(printed->dot(left, top), 1);
    EXPECT_EQ(printed->dot(left + row_dots - 1, top + black_rows - 1), 1);
    EXPECT_EQ(bus_read32(video_toner), 3 * black_rows * row_dots);  // 3 for each black dot
    EXPECT_EQ(machine::misuse_count(), 0);
}

class EngineModelWithout : public EngineModel, public testing::WithParamInterface<omitted> {};

TEST_P(EngineModelWithout, leaves_the_sheet_white_and_says_so)
{
    print(GetParam());
    // The sheet must come out even though it stays white. Without this check a null pointer would
    // be followed below.
    ASSERT_TRUE(printed);
    EXPECT_EQ(printed->toner(), 0);
    // One report for the whole sheet, however many lines were lost.
    EXPECT_EQ(machine::misuse_count(), 1);
}

INSTANTIATE_TEST_SUITE_P(OneStep, EngineModelWithout,
                         testing::Values(omitted::laser, omitted::enable_pin, omitted::one_supply,
                                         omitted::heat, omitted::data));

TEST_F(EngineModel, prints_darker_with_a_higher_developer_voltage)
{
    // Six black dots: a run of four in 0x3C, and two neighbours on either side of a byte border in
    // 0x01 and 0x80.
    constexpr std::uint8_t dots[] = {0x00, 0x3C, 0x01, 0x80, 0x00};
    constexpr int lines = 100, black_dots = 6;
    // Each call starts with a new developer, so nothing carries over from one duty to the next.
    // Over 100 lines, even a difference of less than a dot a line shows in the sum.
    auto ink = [&](double duty) {
        machine::developer developer;
        std::uint64_t sum = 0;
        for (int line = 0; line < lines; ++line)
            sum += machine::sum_of_dots(developer.develop(dots, 1, duty), 8 * sizeof dots, 1);
        return sum;
    };
    // The counts of the firmware's PWM output, at its five densities.
    constexpr double cycle = 15168;
    constexpr int normal = 9708, density_step = 400;
    EXPECT_EQ(ink(normal / cycle), lines * black_dots);
    EXPECT_EQ(ink(0), lines * black_dots);  // 0 stands for the normal duty, too
    // The densities are 8908, 9308, 9708, 10108 and 10508 counts, which are duties from 0.59 to
    // 0.69. Each must give strictly less toner than the next one up.
    for (int step = -2; step < 2; ++step)
        EXPECT_LT(ink((normal + step * density_step) / cycle),
                  ink((normal + (step + 1) * density_step) / cycle));
}

TEST_F(EngineModel, jams_at_the_exit_when_the_bin_refuses)
{
    bin_is_blocked = true;
    print(omitted::nothing);
    // A refused sheet stays over the exit sensor and doesn't count as delivered.
    EXPECT_TRUE(board.engine().path().covers(machine::paper_sensor::exit));
    EXPECT_EQ(board.engine().path().sheets_delivered(), 0);
}

TEST_F(EngineModel, loses_a_sheet_with_the_stack_only_where_the_hand_reaches_it)
{
    machine::print_engine &engine = board.engine();
    engine.path().jam_next(machine::jam_place::feed);
    print(omitted::nothing);
    engine.load(std::nullopt);
    EXPECT_EQ(engine.path().sheets_inside(), 1);  // the rollers hold it
    // Only the drive differs between the two loads: once it stands, the same sheet goes out with
    // the stack.
    bus_write32(drive_control, 0);
    engine.load(std::nullopt);
    EXPECT_EQ(engine.path().sheets_inside(), 0);

    engine.path().jam_next(machine::jam_place::middle);
    // The engine remembers whether the solenoid was on, so it has to see the pin low for a slice
    // before print() can pick again.
    set_pin(bank_b, pick_pin, false);
    run(1, fixing_celsius);
    print(omitted::nothing);
    bus_write32(drive_control, 0);
    engine.load(std::nullopt);
    // The drive stands here too, so it is the place that counts: the hand doesn't reach the
    // middle.
    EXPECT_EQ(engine.path().sheets_inside(), 1);
}

TEST_F(EngineModel, waits_for_a_late_firmware_but_not_for_a_dead_one)
{
    // Nobody acknowledges the timer's interrupt, for which the mechanism waits 5 s.
    set_pin(bank_d, heater_pin, true);
    bus_write32(timer_control, 1);
    board.run_for(4s);
    // After 4 s the mechanism still waits, so the heater has warmed nothing although its pin is
    // on. By 6 s the wait has been over for 1 s, about 100 s of the mechanism's time, and nobody
    // regulates the fuser.
    EXPECT_LT(board.engine().fuser().celsius(), 25);
    board.run_for(2s);
    EXPECT_GT(board.engine().fuser().celsius(), 220);
    EXPECT_EQ(machine::misuse_count(), 1);  // the heater is still on at the thermostat's limit
}

TEST_F(EngineModel, has_an_operator_who_refuses_what_cannot_be_done)
{
    using answer = machine::printer_operator::answer;
    // An unknown verb, missing or surplus words, a negative count, and paper beyond the tray's
    // limits: 300x400 is more than 216 by 356 mm. Each refusal must also come with a text.
    for (const char *order : {"dance", "load", "load a3 5", "load a4 -1", "load 300x400 1", "jam",
                              "open wide", "cartridge pink", "wait 5 6"}) {
        answer given = board.person().carry_out(order);
        EXPECT_EQ(given.result, answer::refused) << order;
        EXPECT_NE(given.text, "") << order;
    }
    // Surplus spaces do no harm, and 100x150 lies within the tray's limits.
    board.person().carry_out(" load  100x150 7 ");
    EXPECT_THAT(board.person().carry_out("show").text, testing::HasSubstr("tray: 7 custom\n"));
}

TEST_F(EngineModel, has_an_operator_whose_waits_each_take_their_own_second)
{
    // The second wait begins when the first is long over. It must count from its own order, or it
    // would be over at once.
    auto earlier = board.person().carry_out("wait");
    board.run_for(5s);
    auto later = board.person().carry_out("wait");
    EXPECT_TRUE(earlier.is_over());
    EXPECT_FALSE(later.is_over());
    board.run_for(1s);
    EXPECT_TRUE(later.is_over());
}
