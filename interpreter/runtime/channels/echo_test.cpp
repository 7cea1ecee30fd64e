#include "interpreter/runtime/channels/echo.h"

#include "interpreter/host/testing.h"
#include "interpreter/runtime/files/volume_fixture.h"

namespace {

const auto *const stream = reinterpret_cast<const std::uint8_t *>("0123456789abcdefghijklmnopqrst");

class Echo : public hosted_test, public testing::WithParamInterface<int> {
protected:
    Echo()
    {
        start_testing_volume();
        state = channelEchoCreate();
    }
    ~Echo() override
    {
        channelEchoDestroy(state);
        FSIepilogue();
    }

    channelEchoState *state;
};

// With any buffer the file holds what was delivered while the echo was on and then consumed, each
// byte once.
TEST_P(Echo, copies_what_is_consumed)
{
    channelEchoInput(state, stream, 5);
    channelEchoOn(state, "0:echo", GetParam());
    channelEchoInput(state, stream + 5, 10);
    channelEchoConsume(state, 7);
    channelEchoConsumeReset(state);
    channelEchoInput(state, stream + 7, 8);
    channelEchoInput(state, stream + 15, 15);
    channelEchoConsume(state, 10);
    EXPECT_EQ(channelEchoOff(state, 0), 0);
    channelEchoConsume(state, 13);
    EXPECT_EQ(volume.files["echo"], "56789abcdefghijklmnopqrst");
}

INSTANTIATE_TEST_SUITE_P(Buffers, Echo, testing::Values(0, 1, 4, 100));

}  // namespace
