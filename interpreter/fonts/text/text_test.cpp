// Where text and its underlining lie, through PCL 5.
#include "interpreter/languages/pcl5/jobs_fixture.h"

using namespace pcl5_testing;

namespace {

const job start = "^*p600x600Y";
const job mark = "^*c1a1b0P";  // a black dot at the cursor
const job times = "^(8U^(s1p20v0s0b4101T", line_printer = "^(8U^(s0p16.67h8.5v0s0b0T";

}  // namespace

TEST(Text, underlines_the_way_of_the_cursor)
{
    // Two blanks of Courier, 10 dots below the baseline and 6 thick.
    ink cursor = ink_of(start + mark);
    // At 600 dpi the fixed depth is 600 * 5 / 300 = 10 dots and the thickness 600 * 3 / 300 = 6.
    // Each blank advances 60 dots, so the ink is 120 x 6 = 720. The third blank follows the end of
    // underlining and adds none.
    EXPECT_EQ(ink_of(start + "^&dD  ^&d@ "), (ink{cursor.x, cursor.y + 10, 120, 6, 720}));
    // A run still open at the end of the job is drawn too, and a horizontal move is underlined
    // like blanks.
    EXPECT_EQ(ink_of(start + "^&dD  "), ink_of(start + "^&dD^*p+60X^&d@"));
}

TEST(Text, sinks_a_floating_underline_to_the_deepest_font)
{
    ink small = ink_of(start + times + "^&d3D  "), large = ink_of(start + times + "^(s80V^&d3D ");
    // The return to 20 point must not raise the line again, and a height of 6 shows a single
    // stroke under all three sizes.
    ink mixed = ink_of(start + times + "^&d3D ^(s80V ^(s20V ");
    EXPECT_GT(large.y, small.y + 20);
    EXPECT_EQ(mixed.y, large.y);
    EXPECT_EQ(mixed.height, 6);
}

TEST(Text, stands_on_the_row_of_the_cursor)
{
    int row = ink_of(start + mark).y;
    for (const job &font : {times, line_printer}) {
        ink letter = ink_of(start + font + "H");
        EXPECT_EQ(letter.y + letter.height - 1, row);
    }
}

TEST(Text, is_the_same_in_every_orientation_and_direction)
{
    for (const job &font : {times, line_printer}) {
        const job line = start + font + "^&dDHELF^&d@";
        ink upright = ink_of(line);
        for (int orientation = 0; orientation < 4; ++orientation)
            for (int turns = 0; turns < 4; ++turns) {
                std::string setup =
                    "^&l" + std::to_string(orientation) + "O^&a" + std::to_string(90 * turns) + "P";
                ink turned = ink_of(setup + line);
                // An odd number of quarter turns lays the line on its side.
                if ((orientation + turns) % 2)
                    std::swap(turned.width, turned.height);
                EXPECT_EQ(turned.width, upright.width) << setup;
                EXPECT_EQ(turned.height, upright.height) << setup;
                EXPECT_NEAR(turned.dots, upright.dots, upright.dots / 50) << setup;
            }
    }
}

TEST(Text, advances_by_whole_units_unless_the_spacing_was_set)
{
    // The ten blanks have 54.5 dots each.
    const job pitch = "^(s0p11h4099T", spacing = "^&k10.9H", blanks = repeated(10, " ");
    auto advance = [&](const job &setup) {
        return ink_of(start + setup + blanks + mark).x - ink_of(start + mark).x;
    };
    // 11 per inch is 654.5 piu, or 27.3 units of 24 piu. Rounded to 27 units, that is 54 dots a
    // blank.
    EXPECT_EQ(advance(pitch), 540);
    // 10.9/120 inch is 654 piu, which counts unrounded: 54.5 dots a blank.
    EXPECT_NEAR(advance(spacing), 545, 1);
}

// Groff repeats it over the whole expression, and relies on its width.
TEST(Text, has_the_bar_of_a_root)
{
    EXPECT_NEAR(ink_of(start + "^(8M^(s1p20v0s0b4101T\xb0\xb0").width, 240, 20);
}
