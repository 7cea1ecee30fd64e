/*
 * Checks through the operator's commands that the cable and the Wi-Fi module come out and go in
 * independently.
 */
#include "machine/operator/operator.h"
#include "machine/usb/host_port_fixture.h"
#include "testing/board_fixture.h"

namespace {

class CableVerbs : public board_test {};

TEST_F(CableVerbs, take_out_the_cable_or_the_wifi_module)
{
    using answer = machine::printer_operator::answer;
    bulk_module module;
    board.usb_host().plug(module);
    // has_link() needs a network at the far end, even with the cable plugged in.
    board.ethernet().connect([](machine::frame_view) {});
    EXPECT_EQ(board.person().carry_out("unplug wifi").result, answer::done);
    EXPECT_FALSE(board.usb_host().is_plugged());
    EXPECT_TRUE(board.ethernet().has_link());
    board.person().carry_out("unplug");
    board.person().carry_out("plug wifi");
    EXPECT_TRUE(board.usb_host().is_plugged());
    // Putting the module back has left the cable out.
    EXPECT_FALSE(board.ethernet().has_link());
    EXPECT_EQ(board.person().carry_out("unplug all").result, answer::refused);
}

}  // namespace
