#include "common/scan/buffers/ice_dma.h"

#include "common/base/memory/mlimiter.h"
#include "common/scan/buffers/ddma.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanmem.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"

using testing::ElementsAre;

namespace {

constexpr std::uint32_t buffer_message = 77;
constexpr std::uint32_t bytes_per_row = 64;

// A DMA block that finishes its buffers when the test says so.
struct {
    bool enabled;
    std::vector<std::uint32_t> loads;  // rows of each buffer
} block;

constexpr ice_dma_driver driver{
    .msg_data = buffer_message,
    .reset = [](std::uint8_t) {},
    .enable = [](std::uint8_t) { block.enabled = true; },
    .disable = [](std::uint8_t) { block.enabled = false; },
    .load = [](std::uint8_t, std::uint8_t *, std::uint32_t, std::uint32_t num_rows,
               std::uint32_t) { block.loads.push_back(num_rows); },
    .start = [](std::uint8_t) {},
    .is_enabled = [](std::uint8_t) { return block.enabled; },
    .max_queue_depth = 2,
};

}  // namespace

class DmaChannels : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        mlimiter_start(scanmem_limiter());
        scos_mq_init(scantask_get_msgq(), "/scantask", 20);
        ice_dma_init(mm, "test", driver, channels);
        driver.enable(0);
    }

    void open(std::initializer_list<std::uint8_t> numbers, int num_empties, std::int32_t rows)
    {
        std::vector<std::uint8_t> opened{numbers};
        ASSERT_EQ(ice_dma_open(mm, opened, num_empties, rows, bytes_per_row, ICEBUF_TEST),
                  num_empties);
    }

    // The buffer of the next message.
    icebuf *receive(bool &last)
    {
        scan_msg_t message{};
        EXPECT_EQ(scos_mq_recv_timeout(scantask_get_msgq(), message, 0), SCANERR_NONE);
        EXPECT_EQ(message.msgType, buffer_message);
        last = ice_dma_is_last(message);
        return static_cast<icebuf *>(message.param3);
    }

    ice_dma_mm mm;
    ice_dma_channel channels[2];
};

TEST_F(DmaChannels, carry_a_page_in_order)
{
    open({0}, 3, 40);
    EXPECT_EQ(ice_dma_setup_buffers(mm, 0, 5, 16, bytes_per_row), 3)
        << "as many as there are descriptors";
    ice_dma_launch(mm, 0);
    EXPECT_THAT(block.loads, ElementsAre(16, 16)) << "the hardware's queue is full";
    std::vector<std::uint32_t> rows;
    for (bool last = false; !last;) {
        ice_dma_isr(mm, 0);
        icebuf *buffer = receive(last);
        rows.push_back(buffer->num_rows);
        icebuf_free(buffer);
    }
    EXPECT_THAT(rows, ElementsAre(16, 16, 8));
    ice_dma_sanity(mm);
    driver.disable(0);
    ice_dma_close(mm);
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

TEST_F(DmaChannels, take_running_buffers_back_when_they_are_cancelled)
{
    open({0}, 3, 100);
    ice_dma_refill(mm, 16);
    EXPECT_EQ(channels[0].running_rows, 32);
    ice_dma_cancel(mm);
    EXPECT_EQ(channels[0].running_rows, 0);
    EXPECT_EQ(channels[0].pending_rows, 100);
    EXPECT_EQ(channels[0].num_readies, 3);
    ice_dma_close(mm);
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

TEST_F(DmaChannels, share_scarce_memory)
{
    open({0, 1}, 8, 100);
    std::uint32_t free = scanmem_get_free();
    // Room for five buffers of 16 rows, with what the heap needs for itself.
    mlimiter_init(scanmem_limiter(), 0, scanmem_limiter()->current + 5 * 1200);
    mlimiter_recompute(nullptr);
    ASSERT_LT(scanmem_get_free(), free);
    ice_dma_refill(mm, 16);
    EXPECT_EQ(channels[0].loads + channels[0].num_readies, 3);
    EXPECT_EQ(channels[1].loads + channels[1].num_readies, 2);
}

TEST_F(DmaChannels, count_what_nobody_receives)
{
    scan_msg_t other{};
    while (scantask_msg_send_nowait(other) == SCANERR_NONE) {
    }
    open({0}, 1, 16);
    ice_dma_refill(mm, 16);
    ice_dma_isr(mm, 0);
    EXPECT_EQ(channels[0].num_orphans, 1);
    EXPECT_HALT(ice_dma_sanity(mm), "ch->num_orphans==0");
}

// --- descriptors

class DmaDescriptors : public board_test {};

TEST_F(DmaDescriptors, form_a_ring_that_stops_at_its_tail)
{
    ddma_channel dch{};
    ddma_channel_open(dch, "test", 1);
    ASSERT_EQ(ddma_channel_alloc_descriptors(dch, 4), SCANERR_NONE);
    ddma_descriptor *first = dch.desc_list.list;
    constexpr std::uint32_t stops = ddma_free_flags | DDMA_DESCRIPTOR_CONFIG_STOP;
    EXPECT_EQ(first->config_flags, stops);
    EXPECT_EQ(first[3].next(), first);
    alignas(32) static std::uint8_t rows[4][bytes_per_row];
    for (auto &row : rows)
        ddma_channel_load(dch, bus_address(row), 1, bytes_per_row);
    EXPECT_EQ(first->config_flags, ddma_free_flags);
    EXPECT_EQ(first[3].config_flags, stops);
    EXPECT_EQ(dch.tail_desc, first + 3);
    EXPECT_HALT(ddma_channel_load(dch, bus_address(rows[0]), 1, bytes_per_row), "num_running");
    ddma_channel_close(dch);
    EXPECT_FALSE(dch.is_open);
}
