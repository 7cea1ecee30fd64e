#include "interpreter/runtime/channels/channel.h"

#include <vector>

#include "interpreter/host/testing.h"
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/channels/output_queue.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/time/timer.h"

namespace {

// A kind of channel whose input and output the test decides.
struct device {
    std::string input;
    std::int32_t accepts = 1 << 20;  // bytes of output, from now on
    std::vector<std::int32_t> consumed;
    std::vector<std::int32_t> offered;
};

device devices[2];

device &device_of(const IOchannel *channel)
{
    return devices[channel->unit];
}

std::int32_t take_output(IOchannel *channel, const void *, std::int32_t count)
{
    device &to = device_of(channel);
    to.offered.push_back(count);
    std::int32_t taken = std::min(count, to.accepts);
    if (taken > 0)
        to.accepts -= taken;
    return taken;
}

constexpr IOchannelOperations operations = {
    .initialize = [](IOchannel *) { return 0; },
    .deinitialize = [](IOchannel *) { return 0; },
    .setConfiguration = nullptr,
    .getConfiguration = nullptr,
    .input =
        [](IOchannel *channel, const std::uint8_t **data) {
            *data = reinterpret_cast<const std::uint8_t *>(device_of(channel).input.data());
            return static_cast<std::int32_t>(device_of(channel).input.size());
        },
    .consume = [](IOchannel *channel,
                  std::int32_t count) { device_of(channel).consumed.push_back(count); },
    .output = take_output,
    .query = [](IOchannel *) { return 0; },
    .outputSubmit = nullptr,
    .seek = nullptr,
    .unseek = nullptr,
    .skip = nullptr,
    .size = nullptr,
};

class Channels : public hosted_test {
protected:
    Channels()
    {
        channelPrologue();
        for (std::uint8_t unit = 0; unit < 2; ++unit) {
            devices[unit] = {};
            install(unit ? "second" : "first", unit, operations, &channels[unit]);
        }
        node.online = 1;
    }
    ~Channels() override { channelEpilogue(); }

    static void install(const char *name, std::uint8_t unit, const IOchannelOperations &kind,
                        IOchannel **channel)
    {
        constexpr std::uint8_t no_entity = 0, no_option = 0;
        channelInstall(CHANNEL_PLAIN, name, unit, no_entity, no_option, no_option, kind, channel);
    }

    IOchannel *channels[2];
    STnode node{};
};

TEST_F(Channels, are_searched_for_data_that_stays_for_the_first_reader)
{
    IOchannel *found;
    EXPECT_EQ(channelFindNext(&found), 1);
    devices[0].input = "offline";
    devices[1].input = "data";
    channelDisable(channels[0]);
    ASSERT_EQ(channelFindNext(&found), 0);
    EXPECT_EQ(found, channels[1]);
    EXPECT_EQ(devices[1].consumed, std::vector<std::int32_t>{NODE_CONSUME_RESET});
    EXPECT_EQ(found->bytesConsumed, 0);
    channelEnable(channels[0]);
    channelFindNext(&found);
    EXPECT_EQ(found, channels[0]);
}

TEST_F(Channels, stop_waiting_for_input_in_time)
{
    const std::uint8_t *data;
    std::uint32_t start = timerNow();
    EXPECT_EQ(channelInputBlocking(channels[0], &data, 5000, &node), NODE_INPUT_TIMEOUT);
    EXPECT_NEAR(timerNow() - start, 6000, 5);  // it looks every three seconds
    node.online = 0;
    EXPECT_EQ(channelInputBlocking(channels[0], &data, 0, &node), NODE_INPUT_OFFLINE);
    devices[0].input = "abc";
    EXPECT_EQ(channelInputBlocking(channels[0], &data, 0, &node), 3);
}

TEST_F(Channels, tell_their_device_of_a_flush_and_of_no_other_event)
{
    EXPECT_EQ(channelOutputNonBlocking(channels[0], nullptr, NODE_INPUT_EOJ), 0);
    EXPECT_EQ(channelOutputNonBlocking(channels[0], nullptr, NODE_OUTPUT_FLUSH), 0);
    EXPECT_EQ(channelOutputBlocking(channels[0], "abcde", 5), 5);
    EXPECT_EQ(devices[0].offered, (std::vector<std::int32_t>{NODE_OUTPUT_FLUSH, 5}));
    EXPECT_EQ(channels[0]->bytesProduced, 5);
    EXPECT_THROW(channelOutputBlocking(channels[0], nullptr, 5), interpreter_stopped);
}

TEST_F(Channels, complete_submitted_output_in_order)
{
    static std::vector<std::int32_t> completed;
    completed.clear();
    auto note = [](IOchannel *, const void *, std::int32_t size, void *) {
        completed.push_back(size);
    };
    char buffer[100];
    EXPECT_EQ(channelOutputSubmit(channels[0], buffer, 100, note, nullptr), 0);
    EXPECT_EQ(completed, std::vector<std::int32_t>{100});

    devices[0].accepts = 60;
    EXPECT_EQ(channelOutputSubmit(channels[0], buffer, 99, note, nullptr), 1);
    EXPECT_EQ(channels[0]->outputQueue->remaining, 39);
    devices[0].accepts = 50;  // 39 complete the older buffer, and 11 are of the new one
    EXPECT_EQ(channelOutputSubmit(channels[0], buffer, 50, note, nullptr), 1);
    EXPECT_EQ(completed, (std::vector<std::int32_t>{100, 99}));
    EXPECT_EQ(channels[0]->outputQueue->remaining, 39);
}

TEST_F(Channels, give_a_buffer_back_when_memory_is_lacking)
{
    int given_back = 0;
    auto count = [](IOchannel *, const void *, std::int32_t, void *counter) {
        ++*static_cast<int *>(counter);
    };
    bitfieldFailRequests(0, 1);
    EXPECT_EQ(channelOutputSubmit(channels[0], "answer", 6, count, &given_back), 1);
    EXPECT_EQ(given_back, 1);
    EXPECT_TRUE(devices[0].offered.empty());
}

TEST_F(Channels, can_seek_in_all_ways_or_none)
{
    IOchannelOperations half = operations;
    half.seek = [](IOchannel *, std::int32_t) { return 0; };
    IOchannel *channel;
    EXPECT_THROW(install("half", 0, half, &channel), interpreter_stopped);
}

TEST_F(Channels, include_one_that_swallows_everything)
{
    IOchannel *null;
    install("null", 0, nullChannelOperations, &null);
    const std::uint8_t *data;
    EXPECT_EQ(channelInputNonBlocking(null, &data), 0);
    EXPECT_EQ(channelOutputNonBlocking(null, "x", 1000), 1000);
    channelInputConsume(null, NODE_CONSUME_RESET);
    EXPECT_THROW(channelInputConsume(null, 5), interpreter_stopped);
}

}  // namespace
