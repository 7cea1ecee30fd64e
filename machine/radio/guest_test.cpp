/*
 * Tests guests against a real access_point_mac in the simulated air of radio_test. Frames go in at
 * a guest's cable or at the access point, and come out in `got` of the phone or in `on_wire`.
 * Guest holds the access point, two phones and the helpers. GuestOfNetwork runs one test over
 * several kinds of security, while GuestOfHome starts a WPA2 network that its tests change and
 * start again.
 */
#include "machine/radio/guest.h"

#include "machine/radio/access_point_mac.h"
#include "machine/radio/radio_fixture.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;
using kind = network_security::kind;
using outcome = wifi_guest::outcome;
using testing::ElementsAre;
using testing::SizeIs;

constexpr mac_address wire_mac{2, 0, 0, 0, 0, 9};
constexpr std::uint16_t type_of_test = 0x88B5;  // an EtherType that is free for experiments

// The least that Ethernet carries, without the checksum.
constexpr std::size_t shortest_ethernet = 60;

// A frame of this size, header included, whose bytes are all `content`.
frame ethernet(const mac_address &to, const mac_address &from, std::uint8_t content,
               std::size_t size = shortest_ethernet, std::uint16_t type = type_of_test)
{
    frame made = copy_of(to);
    append(made, from);
    append_be16(made, type);
    // Fills up behind the 14 bytes of header, so 60 bytes have 46 of `content`. Different contents
    // tell the frames of a test apart.
    made.resize(size, content);
    return made;
}

// A guest with a cable, whose arriving frames are kept.
struct phone {
    phone(air &around, std::uint8_t number)
        : address{2, 0, 0, 0, 1, number}, guest{around, address, wire}
    {
        wire.on_arrival([this] { got.push_back(wire.take()); });
    }

    // The order of these members matters: the guest is built from the address and the cable, which
    // must exist before it.
    const mac_address address;
    cable wire;
    wifi_guest guest;
    std::vector<frame> got;
};

class Guest : public radio_test {
protected:
    // Runs the simulated air until the guest tells its outcome. When none comes, the expectation
    // fails and `refused` is returned only to have a value.
    outcome join(phone &who, const std::string &name, const std::string &passphrase)
    {
        std::optional<outcome> result;
        who.guest.join(name, passphrase, [&](outcome given) { result = given; });
        EXPECT_TRUE(wait_until([&] { return result.has_value(); }));
        run_for(1ms);  // the access point hears the last answer
        return result.value_or(outcome::refused);
    }

    void expect_data_both_ways(phone &who)
    {
        // Both lists start empty, so that frames from earlier steps don't count.
        on_wire.clear();
        who.got.clear();
        who.wire.transmit(ethernet(wire_mac, who.address, 1));
        // 1514 bytes are the largest ordinary Ethernet frame: 14 of header and 1500 of content.
        point.send(ethernet(who.address, wire_mac, 2, 1514));
        point.send(ethernet(broadcast_mac, wire_mac, 3));
        run_for(300ms);
        EXPECT_THAT(on_wire, ElementsAre(ethernet(wire_mac, who.address, 1)));
        // Broadcast and unicast frames may overtake each other, so their order is left open.
        EXPECT_THAT(who.got, testing::UnorderedElementsAre(ethernet(who.address, wire_mac, 2, 1514),
                                                           ethernet(broadcast_mac, wire_mac, 3)));
    }

    std::vector<frame> on_wire;
    std::vector<std::uint16_t> reasons;
    access_point_mac point{
        air,
        {2, 0, 0, 0, 2, 1},
        {.frame = [this](frame_view sent) { on_wire.push_back(copy_of(sent)); },
         .left = [this](const mac_address &, std::uint16_t reason) { reasons.push_back(reason); }}};
    phone one{air, 1}, two{air, 2};
};

struct security_case {
    std::string name;
    network_security security;
    std::string passphrase;
};

// GoogleTest finds this function by its name and shows the case's name in messages instead of its
// raw bytes.
void PrintTo(const security_case &shown, std::ostream *to)
{
    *to << shown.name;
}

class GuestOfNetwork : public Guest, public testing::WithParamInterface<security_case> {};

TEST_P(GuestOfNetwork, joins_it_and_exchanges_frames)
{
    // Each case starts the access point with its own security, and the guest must find the
    // matching way in by itself. In "mixed", it takes CCMP for its own frames while the group's
    // stay with TKIP, so that both ciphers are at work at once.
    point.start({.name = "trial", .channel = 11, .security = GetParam().security});
    ASSERT_EQ(join(one, "trial", GetParam().passphrase), outcome::joined);
    expect_data_both_ways(one);
}

INSTANTIATE_TEST_SUITE_P(
    , GuestOfNetwork,
    testing::Values(security_case{"open"},
                    security_case{"wep", {.type = kind::wep, .wep_keys = {bytes(5, 'k')}}, "kkkkk"},
                    security_case{"wpa",
                                  {.type = kind::wpa,
                                   .passphrase = "long enough",
                                   .pairwise = {cipher_suite::tkip},
                                   .group = cipher_suite::tkip},
                                  "long enough"},
                    security_case{
                        "wpa2", {.type = kind::wpa2, .passphrase = "long enough"}, "long enough"},
                    security_case{"mixed",
                                  {.type = kind::wpa_and_wpa2,
                                   .passphrase = "long enough",
                                   .pairwise = {cipher_suite::tkip, cipher_suite::ccmp},
                                   .group = cipher_suite::tkip},
                                  "long enough"}),
    [](const auto &info) { return info.param.name; });

class GuestOfHome : public Guest {
protected:
    // Tests that change `home` afterwards have to call start() again.
    void SetUp() override { point.start(home); }

    access_point_settings home{.name = "home",
                               .security = {.type = kind::wpa2, .passphrase = "home-network"}};
};

TEST_F(GuestOfHome, needs_the_right_passphrase)
{
    // A wrong passphrase shows only in the handshake, after the association has succeeded. The
    // other two attempts end earlier, since fits() turns the network down after each scan.
    EXPECT_EQ(join(one, "home", "home-netwerk"), outcome::no_keys);
    EXPECT_THAT(reasons, ElementsAre(reason_handshake_timeout));
    EXPECT_EQ(join(one, "home", ""), outcome::not_found);
    EXPECT_EQ(join(one, "homes", "home-network"), outcome::not_found);
    EXPECT_THAT(point.stations(), SizeIs(0));
}

TEST_F(GuestOfHome, joins_in_spite_of_losses)
{
    // A fifth of the frames is lost. Twenty attempts let the losses hit different steps of
    // joining, and each begins with leaving the network.
    air.loss = 0.2;
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(join(one, "home", "home-network"), outcome::joined);
}

TEST_F(GuestOfHome, reaches_another_one)
{
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    ASSERT_EQ(join(two, "home", "home-network"), outcome::joined);
    one.wire.transmit(ethernet(two.address, one.address, 1));
    one.wire.transmit(ethernet(broadcast_mac, one.address, 2));
    run_for(300ms);
    // One frame was for this phone and one for everybody. The access point passes both on in the
    // air, but only the broadcast goes to the wire as well, and it doesn't come back to its
    // sender.
    EXPECT_THAT(two.got, SizeIs(2));
    EXPECT_THAT(one.got, SizeIs(0));
    EXPECT_THAT(on_wire, ElementsAre(ethernet(broadcast_mac, one.address, 2)));
}

TEST_F(GuestOfHome, gets_every_frame_while_it_dozes)
{
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    one.guest.station().doze(true);
    // Time for the access point to learn that the guest dozes. Without it, the first frames could
    // be sent at once.
    run_for(10ms);
    for (std::uint8_t i = 0; i < 20; ++i)
        point.send(ethernet(one.address, wire_mac, i));
    point.send(ethernet(broadcast_mac, wire_mac, 99));
    run_for(1ms);
    // The frames are held back at first. Later all 21 must arrive: 20 for this guest and one for
    // everybody.
    EXPECT_THAT(one.got, SizeIs(0));
    run_for(300ms);
    EXPECT_THAT(one.got, SizeIs(21));
}

TEST_F(GuestOfHome, stays_while_it_scans)
{
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    // Serves as the sign that the scan is over, too, which works because the scan finds at least
    // this network.
    std::size_t found = 0;
    one.guest.station().scan({}, [&](const auto &networks) { found = networks.size(); });
    run_for(100ms);
    // Sent in the middle of the scan, when the guest may be listening elsewhere. It has to arrive
    // all the same, and just once.
    point.send(ethernet(one.address, wire_mac, 1));
    ASSERT_TRUE(wait_until([&] { return found != 0; }));
    run_for(10ms);
    EXPECT_THAT(one.got, SizeIs(1));
    expect_data_both_ways(one);
}

TEST_F(GuestOfHome, follows_a_new_group_key)
{
    home.rekey_time = 2s;
    point.start(home);
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    ASSERT_EQ(join(two, "home", "home-network"), outcome::joined);
    // Each round takes 1.5 s and another 0.3 s for the exchange, 7.2 s in all, so the rounds go on
    // past several changes of the key at intervals of 2 s. The broadcast in each exchange needs
    // the current group key.
    for (int i = 0; i < 4; ++i) {
        run_for(1500ms);
        expect_data_both_ways(one);
    }
    EXPECT_THAT(reasons, SizeIs(0));
}

TEST_F(GuestOfHome, notices_that_the_access_point_has_gone)
{
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    // From here on, nothing gets through, not even a farewell, so the guest has to notice the
    // silence.
    air.loss = 1;
    run_for(4s);
    EXPECT_FALSE(one.guest.is_connected());
}

TEST_F(GuestOfHome, is_thrown_out_when_it_is_silent_and_away)
{
    home.station_timeout = 2s;
    point.start(home);
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    // Longer than the timeout of 2 s. Silence alone isn't enough to be thrown out while the
    // station still answers in the air.
    run_for(5s);
    EXPECT_THAT(point.stations(), SizeIs(1));  // it acknowledges
    // Takes the station out of the air without a farewell, so that only the timeout can end its
    // stay.
    air.leave(one.guest.station());
    run_for(5s);
    EXPECT_THAT(point.stations(), SizeIs(0));
    EXPECT_THAT(reasons, ElementsAre(reason_inactive));
}

TEST_F(GuestOfHome, is_refused_by_a_filter_and_a_full_network)
{
    home.addresses = access_point_settings::filter::not_these;
    home.filtered = {one.address};
    point.start(home);
    EXPECT_EQ(join(one, "home", "home-network"), outcome::refused);
    home.addresses = access_point_settings::filter::only_these;
    // Both are on the list now, so the second can be refused only because the network is full with
    // one station.
    home.filtered.insert(two.address);
    home.most_stations = 1;
    point.start(home);
    EXPECT_EQ(join(one, "home", "home-network"), outcome::joined);
    EXPECT_EQ(join(two, "home", "home-network"), outcome::refused);
    one.guest.leave();
    // The access point has to hear the farewell before there is room again.
    run_for(1ms);
    EXPECT_EQ(join(two, "home", "home-network"), outcome::joined);
}

TEST_F(GuestOfHome, joins_although_its_answer_to_message_3_is_lost)
{
    int answers = 0;
    air.intercept = [&](air_frame &frame) {
        std::vector<machine::frame> carried = read_data(frame.mpdu);
        std::optional<eapol_key> key = carried.empty() ? std::nullopt : read_eapol_key(carried[0]);
        // Message 4 has the secure bit but asks for no answer. Message 3 has both bits, so it
        // passes.
        bool is_message_4 =
            key && key->information & eapol_secure && !(key->information & eapol_ack);
        // False loses the frame. Only a message 4 gets as far as the counter: the first makes it 1
        // and is lost, the second makes it 2 and passes.
        return !is_message_4 || ++answers > 1;
    };
    ASSERT_EQ(join(one, "home", "home-network"), outcome::joined);
    // Time for the access point to repeat message 3. The guest believes it has joined since its
    // first answer, and must answer again. read_data() gives nothing for protected frames, so both
    // answers counted were sent in the clear.
    run_for(1s);
    EXPECT_EQ(answers, 2);
    air.intercept = {};
    expect_data_both_ways(one);
}

TEST_F(GuestOfHome, gets_nothing_without_keys)
{
    // A station that leaves the handshake unanswered.
    std::vector<frame> got;
    station_mac silent{air, {2, 0, 0, 0, 1, 7}, {.frame = [&](frame_view arrived) {
                           got.push_back(copy_of(arrived));
                       }}};
    join_order order{.bssid = point.address(), .channel = home.channel};
    append_element(order.elements, element_name, view_of("home"));
    append(order.elements, write_security_element({}));
    silent.join(order, [](const join_result &) {});
    // The station has joined as soon as it is associated, though it has no keys yet.
    ASSERT_TRUE(wait_until([&] { return silent.is_joined(); }));
    silent.send(ethernet(wire_mac, silent.address(), 1));
    point.send(ethernet(silent.address(), wire_mac, 2));
    run_for(1s);
    // Neither direction may carry data before the handshake is done. What does arrive is the
    // access point's part of the handshake.
    EXPECT_THAT(on_wire, SizeIs(0));
    EXPECT_THAT(got, testing::Each(testing::Truly(
                         [](const frame &each) { return ethernet_type(each) == type_eapol; })));
}

// A station that comes for WPS names no security, and gets its credentials by EAPOL.
TEST_F(GuestOfHome, is_let_in_for_wps_with_eapol_only)
{
    std::vector<frame> got;
    station_mac station{air, {2, 0, 0, 0, 1, 7}, {.frame = [&](frame_view arrived) {
                            got.push_back(copy_of(arrived));
                        }}};
    join_order order{.bssid = point.address(), .channel = home.channel};
    append_element(order.elements, element_name, view_of("home"));
    append_vendor_element(order.elements, vendor_wps, bytes(4));
    station.join(order, [](const join_result &) {});
    ASSERT_TRUE(wait_until([&] { return station.is_joined(); }));

    auto eapol = [](const mac_address &to, const mac_address &from) {
        return ethernet(to, from, 1, shortest_ethernet, type_eapol);
    };
    // In each direction, an ordinary frame goes first and an EAPOL frame second. Only the second
    // may arrive.
    station.send(ethernet(wire_mac, station.address(), 1));
    station.send(eapol(point.address(), station.address()));
    point.send(ethernet(station.address(), wire_mac, 1));
    point.send(eapol(station.address(), point.address()));
    run_for(10ms);
    // EAPOL for the access point itself comes out at the same callback as frames for the wire.
    EXPECT_THAT(on_wire, ElementsAre(eapol(point.address(), station.address())));
    EXPECT_THAT(got, ElementsAre(eapol(station.address(), point.address())));
}

TEST_F(GuestOfHome, finds_a_hidden_network_by_its_name)
{
    home.is_hidden = true;
    point.start(home);
    // An optional, because a scan that finds nothing is a good result here and must differ from
    // one that isn't over.
    std::optional<std::vector<heard_network>> found;
    one.guest.station().scan({}, [&](auto networks) { found = std::move(networks); });
    ASSERT_TRUE(wait_until([&] { return found.has_value(); }));
    // A scan without names may miss the network or hear it without its name. join() finds it
    // because search() asks for the name.
    EXPECT_TRUE(found->empty() || name_in(elements_of(found->at(0).mpdu)).empty());
    EXPECT_EQ(join(one, "home", "home-network"), outcome::joined);
}

}  // namespace
