#include "machine/radio/air.h"

#include "machine/radio/frames.h"
#include "machine/radio/radio_fixture.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr std::size_t flags_offset = 1;

class antenna : public radio {
public:
    antenna(machine::air &around, std::uint8_t number, unsigned channel, int signal = usual_signal)
        : address{2, 0, 0, 0, 0, number}, tuned{channel}, air_{around}
    {
        air_.join(*this, signal);
    }
    ~antenna() override { air_.leave(*this); }

    unsigned channel() const override { return tuned; }
    bool owns(const mac_address &other) const override { return other == address; }
    void hear(const air_frame &frame) override { heard.push_back(frame); }

    // `size` is that of the body, behind a header of 24 bytes.
    void send(const mac_address &to, std::size_t size = 0)
    {
        bytes mpdu =
            write_header({.kind = frame_kind::data, .receiver = to, .transmitter = address});
        mpdu.resize(mpdu.size() + size);
        air_.send(*this, {.mpdu = mpdu, .channel = tuned, .rate = 540}, [this](bool acknowledged) {
            results.push_back(acknowledged);
            result_time = now();
        });
    }

    const mac_address address;
    unsigned tuned;
    std::vector<air_frame> heard;
    std::vector<bool> results;
    nanoseconds result_time{0};

private:
    machine::air &air_;
};

class Air : public radio_test {
protected:
    antenna one{air, 1, 6}, two{air, 2, 6, -70}, far_end{air, 3, radio::any_channel};
    antenna other_channel{air, 4, 11}, off{air, 5, radio::deaf};
};

TEST_F(Air, carries_a_frame_to_everybody_on_its_channel)
{
    two.send(one.address, 1476);
    run_for(1ms);
    ASSERT_EQ(one.heard.size(), 1u);
    EXPECT_EQ(one.heard[0].signal, -70);
    EXPECT_EQ(far_end.heard.size(), 1u);
    EXPECT_TRUE(two.heard.empty() && other_channel.heard.empty() && off.heard.empty());
    EXPECT_THAT(two.results, ElementsAre(true));
    // 100 us, and 1500 bytes at 54 Mbit/s
    EXPECT_NEAR(static_cast<double>(two.result_time / 1us), 322, 50);
}

TEST_F(Air, repeats_what_nobody_acknowledges)
{
    one.send(other_channel.address);
    one.send(broadcast_mac);
    run_for(5ms);
    EXPECT_THAT(one.results, ElementsAre(false, true));
    ASSERT_EQ(two.heard.size(), 1 + air::most_repetitions + 1);  // the last is the broadcast
    EXPECT_FALSE(two.heard[0].mpdu[flags_offset] & flag_retry);
    EXPECT_TRUE(two.heard[1].mpdu[flags_offset] & flag_retry);
}

TEST_F(Air, loses_frames_and_gets_them_through)
{
    air.loss = 0.3;
    for (int i = 0; i < 100; ++i)
        one.send(two.address);
    run_for(100ms);
    EXPECT_EQ(two.heard.size(), 100u);
    EXPECT_THAT(one.results, testing::Each(true));
}

TEST_F(Air, lets_radios_take_turns)
{
    for (int i = 0; i < 3; ++i)
        one.send(two.address);
    two.send(one.address);
    run_for(5ms);
    std::vector<mac_address> senders;
    for (const air_frame &each : far_end.heard)
        senders.push_back(read_header(each.mpdu)->transmitter);
    EXPECT_THAT(senders, ElementsAre(one.address, two.address, one.address, one.address));
}

TEST_F(Air, keeps_a_frame_back_for_a_test)
{
    air_frame kept;
    air.intercept = [&](air_frame &frame) {
        kept = frame;
        return false;
    };
    one.send(two.address);
    run_for(1ms);
    EXPECT_THAT(one.results, ElementsAre(true));
    EXPECT_TRUE(two.heard.empty());
    air.intercept = {};
    air.send(far_end, kept);
    run_for(1ms);
    EXPECT_EQ(two.heard.size(), 1u);
}

TEST_F(Air, drops_what_a_leaving_radio_wanted_to_send)
{
    {
        antenna leaving{air, 6, 6};
        leaving.send(one.address);
        leaving.send(one.address);
    }
    run_for(1ms);
    EXPECT_EQ(one.heard.size(), 1u);  // that one was on the air already
}

}  // namespace
