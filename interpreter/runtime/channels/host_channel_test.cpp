#include <random>

#include "interpreter/host/testing.h"
#include "interpreter/runtime/channels/host_buffers.h"
#include "interpreter/runtime/channels/input_fixture.h"
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr std::int32_t quota = USB_BUFFERS * USB_BUFFER_SIZE;

std::string numbered(std::size_t size)
{
    std::string text;
    for (int i = 0; text.size() < size; ++i)
        text += std::to_string(i) + ' ';
    text.resize(size);
    return text;
}

class HostChannel : public hosted_test {
protected:
    HostChannel()
    {
        OMPrologue(1);
        channelPrologue();
        channelInstall(CHANNEL_PLAIN, "IoFireStarter", 0, OMUSB, OMEMULATION, OMENABLE1284,
                       hostChannelOperations, &channel);
        EXPECT_EQ(channel->operations.initialize(channel), 0);
    }
    ~HostChannel() override { channelEpilogue(); }

    // All that the channel delivers now, with the result that ended it.
    testing_input read_all()
    {
        std::string all;
        for (;;) {
            testing_input piece = read_input(channel);
            if (piece.result <= 0)
                return {all, piece.result};
            all += piece.data;
        }
    }

    IOchannel *channel;
};

TEST_F(HostChannel, holds_no_more_than_its_quota)
{
    std::string job = host_data = numbered(20000);
    testing_input input = read_all();
    EXPECT_EQ(input.data, job.substr(0, quota));
    EXPECT_EQ(input.result, NODE_INPUT_QUOTA_EXCEEDED);
    channelInputConsume(channel, 5000);
    input = read_all();
    EXPECT_EQ(input.data, job.substr(quota, USB_BUFFER_SIZE));
    EXPECT_EQ(input.result, NODE_INPUT_QUOTA_EXCEEDED);
}

TEST_F(HostChannel, delivers_again_what_was_not_consumed)
{
    std::string job = host_data = numbered(5100);
    EXPECT_EQ(read_all().result, 0);
    channelInputConsume(channel, 100);
    channelInputConsume(channel, NODE_CONSUME_RESET);
    EXPECT_EQ(read_input(channel).data, job.substr(100, USB_BUFFER_SIZE - 100));
    EXPECT_EQ(read_input(channel).data, job.substr(USB_BUFFER_SIZE));
    channelInputConsume(channel, 5000);
    // All is consumed: the newest buffer stays, empty.
    EXPECT_EQ(channel->omnibus->receivedIndex, 0);
    EXPECT_EQ(channel->omnibus->buffersAllocated, 1);
}

// Whatever readers do, each byte is consumed once and in order.
TEST_F(HostChannel, keeps_the_stream_through_any_reading)
{
    std::mt19937 random(1);
    std::string job = host_data = numbered(300000);
    std::size_t consumed = 0;
    while (consumed < job.size()) {
        std::string seen;
        for (unsigned pieces = random() % 4 + 1; pieces > 0; --pieces)
            seen += read_input(channel).data;
        ASSERT_EQ(seen, job.substr(consumed, seen.size()));
        std::size_t count = seen.empty() ? 0 : random() % (seen.size() + 1);
        channelInputConsume(channel, static_cast<std::int32_t>(count));
        channelInputConsume(channel, NODE_CONSUME_RESET);
        consumed += count;
    }
}

// A language may never make sense of what fills the buffers. The job must end all the same.
TEST_F(HostChannel, drops_input_that_no_reader_ever_takes)
{
    std::string job = host_data = numbered(quota + 7);
    for (int reader = 0; reader < USB_MAX_READERS_GIVEN_UP; ++reader) {
        EXPECT_EQ(read_all().result, NODE_INPUT_QUOTA_EXCEEDED);
        channelInputConsume(channel, NODE_CONSUME_RESET);
    }
    EXPECT_EQ(read_input(channel).data, job.substr(quota));
}

TEST_F(HostChannel, gives_the_host_what_is_answered)
{
    EXPECT_EQ(channelOutputNonBlocking(channel, "hello", 5), 5);
    EXPECT_EQ(answers, "hello");
    HostOperations operations = host();
    operations.answer = nullptr;
    hostInstall(operations);
    EXPECT_EQ(channelOutputNonBlocking(channel, "hello", 5), 5);
}

}  // namespace
