#include <array>

#include <gtest/gtest.h>

#include "common/utils/registers/byte_order.h"
#include "common/utils/registers/random.h"
#include "common/utils/registers/reg_poll.h"
#include "machine/core/bus.h"

namespace {

static_assert(cpu_to_be32(0x12345678) == 0x78563412);
static_assert(cpu_to_be16(0x12345678) == 0x7856);
static_assert(cpu_to_le16(0x12345678) == 0x5678);

TEST(Random, repeats_its_known_sequence)
{
    utils_srand(0);
    EXPECT_EQ(utils_rand(), 1u);
    EXPECT_EQ(utils_rand(), 31415822u);
    EXPECT_EQ(utils_rand(), 40519863u);
    utils_srand(0xFFFFFFFF);
    for (int i = 0; i < 1000; ++i) {
        double unit = utils_rand_unit();
        ASSERT_GE(unit, 0);
        ASSERT_LT(unit, 1);
    }
}

// Its ready bit rises with the third read.
class slow_device : public machine::device {
public:
    std::uint32_t read(std::uint32_t) override { return ++reads >= 3 ? 0x81 : 0x01; }
    void write(std::uint32_t, std::uint32_t) override {}
    int reads = 0;
};

TEST(RegisterPoll, reads_until_the_masked_bits_fit)
{
    constexpr std::uint32_t base = 0xFD0F0000;
    slow_device device;
    machine::attach(base, 4, device);

    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 0, reg_poll_until_equal), -1);
    EXPECT_EQ(device.reads, 0);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 2, reg_poll_until_equal), -1);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 10, 5, reg_poll_until_equal), 0);
    EXPECT_EQ(device.reads, 3);
    EXPECT_EQ(reg_poll(base, 0x80, 0x80, 0, 2, reg_poll_until_different), -1);
}

}  // namespace
