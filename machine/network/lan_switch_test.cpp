/*
 * Drives the switch through two bare ports and its uplink, and checks which frames come out where.
 * The fixture's ports append copies to vectors. The tests connect the uplink themselves, as one of
 * them needs it to be absent at first.
 */
#include "machine/network/lan_switch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace machine;
using testing::ElementsAre;
using testing::SizeIs;

// Stations have the addresses 02:00:00:00:00:NN.
frame frame_to(std::uint8_t to, std::uint8_t from)
{
    frame made(60);
    const mac_address receiver{2, 0, 0, 0, 0, to}, sender{2, 0, 0, 0, 0, from};
    std::ranges::copy(receiver, made.begin());
    std::ranges::copy(sender, made.begin() + mac_size);
    return made;
}

class LanSwitch : public testing::Test {
protected:
    unsigned add(std::vector<frame> &got)
    {
        return lan.add_port([&](frame_view out) { got.push_back(copy_of(out)); });
    }

    lan_switch lan;
    std::vector<frame> network, first, second;
    // Must come after the switch and the vectors: members are initialized in order, and add() uses
    // both.
    unsigned one = add(first), two = add(second);
};

TEST_F(LanSwitch, learns_where_stations_are)
{
    lan.uplink().connect([&](frame_view out) { network.push_back(copy_of(out)); });
    lan.take(one, frame_to(2, 1));
    EXPECT_THAT(second, ElementsAre(frame_to(2, 1)));
    EXPECT_THAT(network, SizeIs(1));
    lan.take(two, frame_to(1, 2));
    EXPECT_THAT(first, ElementsAre(frame_to(1, 2)));
    EXPECT_THAT(network, SizeIs(1));
    lan.take(two, frame_to(3, 1));  // the first station has moved
    // The previous frame moved station 1 to port two, so this one goes there and `second` grows to
    // 2.
    lan.uplink().deliver(frame_to(1, 3));
    EXPECT_THAT(second, SizeIs(2));
}

TEST_F(LanSwitch, gives_a_device_a_link_while_the_network_is_there)
{
    cable device;
    lan.attach(device);
    EXPECT_FALSE(device.has_link());
    lan.uplink().connect([&](frame_view out) { network.push_back(copy_of(out)); });
    EXPECT_TRUE(device.has_link());
    device.transmit(frame_to(9, 8));
    EXPECT_THAT(network, SizeIs(1));
    // Station 8 was learned from the transmitted frame, so the answer finds the device's port.
    lan.uplink().deliver(frame_to(8, 9));
    EXPECT_TRUE(device.waiting());
    lan.uplink().connect(nullptr);
    EXPECT_FALSE(device.has_link());
}

}  // namespace
