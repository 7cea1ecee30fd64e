#include "interpreter/host/testing.h"
#include "interpreter/runtime/channels/input_fixture.h"
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/channels/omni.h"
#include "interpreter/runtime/files/volume_fixture.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/options/options.h"

namespace {

class FileChannel : public hosted_test {
protected:
    FileChannel()
    {
        start_testing_volume();
        volume.files["job"] = "0123456789";
        channelPrologue();
        channelInstall(CHANNEL_FILE, "fs", 0, OMIOFS, OMEMULATION, OMENABLE1284,
                       fileChannelOperations, &channel);
        EXPECT_EQ(channel->operations.initialize(channel), 0);
    }
    ~FileChannel() override
    {
        channelEpilogue();
        FSIepilogue();
    }

    void configure(const char *path)
    {
        iofsConfig config{.pathName = "", .maxBuffers = 2, .szBuffers = 4};
        std::strcpy(config.pathName, path);
        EXPECT_EQ(channel->operations.setConfiguration(channel, &config), 0);
    }

    IOchannel *channel;
};

TEST_F(FileChannel, reads_its_file_through_two_buffers)
{
    EXPECT_EQ(read_input(channel).result, NODE_INPUT_EOJ);

    configure("0:job");
    EXPECT_EQ(read_input(channel).data, "0123");
    EXPECT_EQ(read_input(channel).data, "4567");
    // Both buffers are full, and nothing has been consumed.
    EXPECT_EQ(read_input(channel).result, NODE_INPUT_FAILURE);
    channelInputConsume(channel, 6);
    EXPECT_EQ(read_input(channel).data, "89");
    channelInputConsume(channel, NODE_CONSUME_RESET);
    EXPECT_EQ(read_input(channel).data, "67");
    EXPECT_EQ(read_input(channel).data, "89");
    EXPECT_EQ(read_input(channel).result, NODE_INPUT_EOJ);

    channelInputConsume(channel, NODE_CONSUME_EOJ);
    EXPECT_EQ(read_input(channel).result, NODE_INPUT_EOJ);
}

TEST_F(FileChannel, fails_without_its_file)
{
    configure("0:absent");
    EXPECT_EQ(read_input(channel).result, NODE_INPUT_FAILURE);
    EXPECT_EQ(channel->operations.seek(channel, 1), -1);
    EXPECT_EQ(channel->operations.size(channel), -1);
}

struct source {
    std::string data;
    bool fails = false;
};

std::int32_t fill(void *context, std::uint8_t *buffer, std::int32_t size)
{
    auto *from = static_cast<source *>(context);
    if (from->fails)
        return -1;
    std::size_t count = std::min<std::size_t>(size, from->data.size());
    std::memcpy(buffer, from->data.data(), count);
    from->data.erase(0, count);
    return static_cast<std::int32_t>(count);
}

// A failure at the border of two buffers must not lose the place.
TEST_F(FileChannel, goes_on_after_a_failure)
{
    Omnibus *omni = io_omniCreate(3, 4);
    const std::uint8_t *data;
    source from{"abcd"};
    EXPECT_EQ(io_omniRead(omni, fill, &from, &data), 4);
    from.fails = true;
    EXPECT_EQ(io_omniRead(omni, fill, &from, &data), OMNI_FAILED);
    from = {"efgh"};
    EXPECT_EQ(io_omniRead(omni, fill, &from, &data), 4);
    EXPECT_EQ(*data, 'e');
    io_omniConsume(omni, 5);
    io_omniPrint(omni, "test");
    // What is consumed, delivered and received: each a buffer and a place in it. The buffer of
    // "abcd" is gone, so that of "efgh" has the number 0.
    EXPECT_THAT(console, testing::HasSubstr("CDR:    0[   1]|   0[   4]|   0[   4]\n"));
    io_omniConsume(omni, 3);
    EXPECT_FALSE(io_omniHasBuffers(omni));
    EXPECT_THROW(io_omniConsume(omni, 1), interpreter_stopped);
    io_omniDestroy(omni);
}

}  // namespace
