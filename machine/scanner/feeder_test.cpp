#include "machine/scanner/feeder.h"

#include <gtest/gtest.h>

// A scan was broken off, and its sheet is still inside. However far ahead that is, the next one has
// to come the whole way from the tray to the scan line, which is 3 inch.
TEST(Feeder, takes_a_sheet_from_the_tray_while_another_is_left_inside)
{
    const unsigned width = 1, height = 1, channels = 1;
    auto sheet =
        std::make_shared<machine::picture>(width, height, channels, std::vector<std::uint8_t>(1));
    sheet->set_resolution(1);  // so it has a square inch
    machine::feeder feeder;
    feeder.load({sheet});
    feeder.move(4.5);  // past the scan line, but not out yet
    feeder.load({sheet});
    feeder.move(0.1);
    feeder.move(1.5);
    EXPECT_EQ(feeder.sheets_in_tray(), 0);
    EXPECT_FALSE(feeder.at_line().document) << "it has come 1.6 inch only";
}
