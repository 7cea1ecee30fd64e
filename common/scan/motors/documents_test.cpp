// documents_test.cpp: what the sensor and the levers see of documents that a person puts in.
#include <filesystem>
#include <fstream>

#include "common/scan/motors/motors_fixture.h"
#include "machine/operator/operator.h"

using machine::lamp;

namespace {

constexpr double a4_width = 8.27, a4_height = 11.69;  // in inches

// Where the glass begins: in the carriage's lines, and in inches from the sensor's left end.
constexpr double glass_line = 807, glass_left = 0.04;

// An A4 page at 100 dpi. Each column and row has a colour of its own: red from left to right, green
// from top to bottom.
std::string gradient()
{
    constexpr int width = 827, height = 1169;
    std::string file = "P6 " + std::to_string(width) + " " + std::to_string(height) + " 255\n";
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x)
            file += {static_cast<char>(x * 255 / width), static_cast<char>(y * 255 / height), 0};
    }
    return file;
}

// The light of a colour value from 0 to 255, from 0 to 1.
double linear(double srgb)
{
    double value = srgb / 255;
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}

}  // namespace

class ScannerModel : public motors_fixture {
protected:
    void SetUp() override
    {
        motors_fixture::SetUp();
        folder =
            std::filesystem::temp_directory_path() / ("scanner test " + std::to_string(getpid()));
        std::filesystem::create_directory(folder);
        std::ofstream{folder / "a page.ppm"} << gradient();
    }
    ~ScannerModel() override { std::filesystem::remove_all(folder); }

    // Returns what is wrong.
    std::string order(const std::string &text)
    {
        using answer = machine::printer_operator::answer;
        answer given = board.person().carry_out(text);
        if (given.result == answer::refused)
            return given.text;
        EXPECT_TRUE(board.wait_until(given.is_over));
        return given.complaint();
    }
    std::string page() const { return "\"" + (folder / "a page.ppm").string() + "\""; }

    // What the sensor sees so far from its left end: 0 is dark, 1 is white.
    double light(lamp colour, double inches)
    {
        return board.scanner().look(colour)[static_cast<std::size_t>(inches * 1200)] / 65535.0;
    }
    bool lever(gpio_bank_id_t bank, unsigned number) { return board.pins().get({bank, number}); }
    bool tray_is_empty() { return lever(GPIO_BANK_C, 30); }
    bool path_is_empty() { return lever(GPIO_BANK_D, 6); }
    bool cover_is_open() { return lever(GPIO_BANK_C, 31); }

    void feed(std::chrono::nanoseconds time)
    {
        smot_step_move(smot_feeder, smot_grey_300, smot_endless_steps, smot_reverse);
        board.run_for(time);
    }

    std::filesystem::path folder;
};

// The feeder's window, the dark frame, the strip, its mark and the glass, which shows the lid. The
// mark is on the left alone.
TEST_F(ScannerModel, has_a_white_strip_with_a_mark_and_a_white_lid)
{
    struct {
        double line, left, right;
    } places[] = {{45, 1, 1}, {300, 0.04, 0.04}, {650, 1, 1}, {750, 0.04, 1}, {2000, 1, 1}};
    for (const auto &place : places) {
        board.scanner().put_carriage(place.line);
        EXPECT_NEAR(light(lamp::green, 1), place.left, 0.001) << place.line;
        EXPECT_NEAR(light(lamp::green, 5), place.right, 0.001) << place.line;
    }
}

TEST_F(ScannerModel, shows_a_page_where_it_lies_on_the_glass)
{
    ASSERT_EQ(order("glass " + page()), "");
    constexpr double right = 4, down = 6;  // inches from the page's corner
    board.scanner().put_carriage(glass_line + down * 600);
    EXPECT_NEAR(light(lamp::red, glass_left + right), linear(255 * right / a4_width), 0.004);
    EXPECT_NEAR(light(lamp::green, glass_left + right), linear(255 * down / a4_height), 0.004);
    EXPECT_EQ(light(lamp::blue, 4), 0);
    EXPECT_NEAR(light(lamp::blue, 8.5), 1, 0.001) << "the lid beside the page";
    order("break lamp");
    EXPECT_EQ(light(lamp::red, 8.5), 0);
    order("repair");
    order("glass empty");
    EXPECT_NEAR(light(lamp::red, 4), 1, 0.001);
}

TEST_F(ScannerModel, takes_one_sheet_after_the_other_past_its_lever)
{
    EXPECT_TRUE(tray_is_empty());
    ASSERT_EQ(order("feeder " + page() + " " + page()), "");
    EXPECT_FALSE(tray_is_empty());
    EXPECT_TRUE(path_is_empty());

    std::vector<double> edges;  // how far the paper had come
    feed(0ms);
    for (bool was_empty = true; edges.size() < 4; board.run_for(1ms)) {
        if (path_is_empty() != was_empty) {
            was_empty = !was_empty;
            edges.push_back(-smot_step_get_position(smot_feeder) / double{paper_steps_per_inch});
        }
    }
    // The scan line is 3 inches behind the tray, and the lever rises 1.01 before it and falls 0.82
    // before it. It is felt 35 ms late.
    constexpr double late = 0.181;  // the paper's way meanwhile
    EXPECT_NEAR(edges[0], 3 - 1.01 + late, 0.02);
    EXPECT_NEAR(edges[1], 3 - 0.82 + a4_height + late, 0.02);
    EXPECT_NEAR(edges[2] - edges[0], a4_height + 2, 0.02) << "2 inches between two sheets";
    EXPECT_TRUE(tray_is_empty());
    board.run_for(2s);
    EXPECT_EQ(board.scanner().document_feeder().sheets_delivered(), 2);
}

TEST_F(ScannerModel, shows_a_sheet_in_the_feeder_mirrored)
{
    ASSERT_EQ(order("feeder " + page()), "");
    feed(1500ms);
    double from_top = board.scanner().document_feeder().at_line().from_top;
    EXPECT_GT(from_top, 3);
    EXPECT_NEAR(light(lamp::green, 4), linear(255 * from_top / a4_height), 0.01);
    EXPECT_GT(light(lamp::red, 1), light(lamp::red, 3));
    order("dust");  // 3 inches from the left
    EXPECT_LT(light(lamp::red, 3.003), light(lamp::red, 2.99) / 2);
}

TEST_F(ScannerModel, takes_its_true_time_for_the_rest_of_a_page_that_has_paused)
{
    auto keeps_true_time_after_lines = [&] {
        constexpr bool line_sync = true;
        smot_step_move(smot_flatbed, smot_colour_600, 30'000, smot_forward, line_sync);
        board.run_for(500ms);
        smot_step_request_motor_stop(smot_flatbed);
        return board.scanner().pace().has_true_speed();
    };
    board.scanner().put_carriage(600);  // on the white strip
    EXPECT_FALSE(keeps_true_time_after_lines()) << "for the calibration";
    board.scanner().put_carriage(900);  // on the glass
    EXPECT_FALSE(keeps_true_time_after_lines());
    EXPECT_TRUE(keeps_true_time_after_lines()) << "after a pause";
    smot_step_move(smot_flatbed, smot_grey_300, 200'000, smot_reverse);
    EXPECT_EQ(smot_step_wait_fb_home(), SCANERR_NONE);
    EXPECT_FALSE(board.scanner().pace().has_true_speed());
}

// "clear" is also for a jam in the print engine, while somebody scans.
TEST_F(ScannerModel, gives_who_clears_a_jam_only_sheets_that_nobody_scans)
{
    const machine::feeder &feeder = board.scanner().document_feeder();
    ASSERT_EQ(order("feeder " + page() + " " + page() + " " + page()), "");
    feed(1500ms);
    order("clear");
    EXPECT_EQ(feeder.sheets_inside(), 1);
    smot_step_request_motor_stop(smot_feeder);
    board.run_for(10s);  // the scan pauses for a slow reader
    order("clear");
    EXPECT_EQ(feeder.sheets_inside(), 1);
    EXPECT_FALSE(feeder.cover_is_open());

    order("open feeder");  // so nobody scans the sheets any more
    order("close feeder");
    order("clear");
    EXPECT_EQ(feeder.sheets_inside(), 0);
    EXPECT_FALSE(feeder.cover_is_open());

    feed(1500ms);
    smot_step_request_motor_stop(smot_feeder);
    board.run_for(1s);
    board.person().signs.scans = [] { return false; };
    order("clear");
    EXPECT_EQ(feeder.sheets_inside(), 0);
}

TEST_F(ScannerModel, ends_an_order_when_the_firmware_has_noticed)
{
    bool has_noticed = false;
    board.person().signs.feels_feeder = [&](bool, bool) { return has_noticed; };
    auto given = board.person().carry_out("open feeder");
    EXPECT_FALSE(given.is_over());
    has_noticed = true;
    EXPECT_TRUE(given.is_over());
}

TEST_F(ScannerModel, holds_a_jammed_sheet_until_somebody_takes_it_out)
{
    ASSERT_EQ(order("feeder " + page()), "");
    order("jam feeder");
    feed(8s);
    EXPECT_FALSE(path_is_empty());
    smot_step_request_motor_stop(smot_feeder);
    order("open feeder");
    EXPECT_TRUE(cover_is_open());
    order("clear");
    order("close feeder");
    EXPECT_FALSE(cover_is_open());
    board.run_for(50ms);
    EXPECT_TRUE(path_is_empty());
}

TEST_F(ScannerModel, says_why_a_picture_cannot_be_laid_down)
{
    std::ofstream{folder / "torn.png"} << "\x89PNG\r\n\x1a\n and nothing more";
    EXPECT_THAT(order("glass /nowhere.png"), testing::HasSubstr("can't be read"));
    EXPECT_THAT(order("feeder " + page() + " \"" + (folder / "torn.png").string() + "\""),
                testing::HasSubstr("must be a whole PNG"));
    EXPECT_EQ(board.scanner().document_feeder().sheets_in_tray(), 0);
    // What the operator doesn't understand is answered with the verb's usage.
    EXPECT_THAT(order("break leg"), testing::HasSubstr("carriage"));
}
