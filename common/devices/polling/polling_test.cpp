#include "common/devices/polling/polling.h"

#include "machine/core/bus.h"
#include "testing/board_test.h"

namespace {

std::uint32_t reads;

// Ready, which is bit 4, from the third read on.
std::uint32_t read_status()
{
    return ++reads < 3 ? 0x101 : 0x111;
}

// Its ready bit rises with the third read.
class slow_device : public machine::device {
public:
    std::uint32_t read(std::uint32_t) override { return ++reads >= 3 ? 0x81 : 0x01; }
    void write(std::uint32_t, std::uint32_t) override {}
    int reads = 0;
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
                         testing::Values(poll_case{0x10, 0x10, 5, poll_until::equals, 0, 3},
                                         poll_case{0x10, 0x10, 2, poll_until::equals, -1, 2},
                                         poll_case{0x00, 0x10, 5, poll_until::differs, 0, 3},
                                         poll_case{0x01, 0x01, 4, poll_until::differs, -1, 4},
                                         poll_case{0x01, 0x01, 0, poll_until::equals, -1, 0}));

TEST(RegisterPoll, reads_until_the_masked_bits_fit)
{
    constexpr std::uint32_t base = 0xFD0F0000;
    slow_device device;
    machine::attach(base, 4, device);

    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 0, poll_until::equals), -1);
    EXPECT_EQ(device.reads, 0);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 2, poll_until::equals), -1);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 10, 5, poll_until::equals), 0);
    EXPECT_EQ(device.reads, 3);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 2, poll_until::differs), -1);
}
