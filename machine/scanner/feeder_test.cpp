#include "machine/scanner/feeder.h"

#include <gtest/gtest.h>

// Somebody has opened the cover over the sheet before, and closed it again.
TEST(Feeder, takes_a_sheet_from_the_tray_while_another_is_left_inside)
{
    auto sheet = std::make_shared<machine::picture>(1, 1, 1, std::vector<std::uint8_t>(1));
    sheet->set_resolution(1);
    machine::feeder feeder;
    feeder.load({sheet});
    feeder.move(4.5);
    feeder.load({sheet});
    feeder.move(0.1);
    feeder.move(1.5);
    EXPECT_FALSE(feeder.at_line().document);
}
