#include "common/devices/polling/polling.h"

#include "machine/core/bus.h"
#include "testing/board_fixture.h"

namespace {

// Bits of a status that gets ready with the third read.
constexpr std::uint32_t always_set = 0x01, ready = 0x10;

std::uint32_t reads;

std::uint32_t read_status()
{
    return ++reads < 3 ? always_set : always_set | ready;
}

class slow_device : public machine::device {
public:
    std::uint32_t read(std::uint32_t) override { return read_status(); }
    void write(std::uint32_t, std::uint32_t) override {}
};

}  // namespace

struct poll_case {
    std::uint32_t expected, mask, maximum;
    poll_until sense;
    int result;
    std::uint32_t reads;
};

class Polling : public board_test, public testing::WithParamInterface<poll_case> {};

TEST_P(Polling, ends_when_the_status_fits_or_the_reads_are_used_up)
{
    const poll_case &c = GetParam();
    reads = 0;
    EXPECT_EQ(utils_poll_masked(read_status, c.expected, c.mask, 10, c.maximum, c.sense), c.result);
    EXPECT_EQ(reads, c.reads);
}

INSTANTIATE_TEST_SUITE_P(Cases, Polling,
                         testing::Values(poll_case{.expected = ready,
                                                   .mask = ready,
                                                   .maximum = 5,
                                                   .sense = poll_until::equals,
                                                   .result = 0,
                                                   .reads = 3},
                                         poll_case{.expected = ready,
                                                   .mask = ready,
                                                   .maximum = 2,
                                                   .sense = poll_until::equals,
                                                   .result = -1,
                                                   .reads = 2},
                                         poll_case{.expected = 0,
                                                   .mask = ready,
                                                   .maximum = 5,
                                                   .sense = poll_until::differs,
                                                   .result = 0,
                                                   .reads = 3},
                                         poll_case{.expected = always_set,
                                                   .mask = always_set,
                                                   .maximum = 4,
                                                   .sense = poll_until::differs,
                                                   .result = -1,
                                                   .reads = 4},
                                         poll_case{.expected = always_set,
                                                   .mask = always_set,
                                                   .maximum = 0,
                                                   .sense = poll_until::equals,
                                                   .result = -1,
                                                   .reads = 0}));

TEST(RegisterPoll, reads_until_the_masked_bits_fit)
{
    constexpr std::uint32_t base = 0xFD0F0000;  // where the board has nothing
    slow_device device;
    reads = 0;
    machine::attach(base, 4, device);

    auto poll = [](int attempts, poll_until sense, std::uint32_t delay_usec = 0) {
        return reg_poll(base, ready, ready, delay_usec, attempts, sense);
    };
    EXPECT_EQ(poll(0, poll_until::equals), -1);
    EXPECT_EQ(reads, 0);
    EXPECT_EQ(poll(2, poll_until::equals), -1);
    EXPECT_EQ(poll(5, poll_until::equals, 10), 0);
    EXPECT_EQ(reads, 3);
    EXPECT_EQ(poll(2, poll_until::differs), -1);
}
