/*
 * Runs the driver on a simulated board and checks the bytes that arrive, the results of the calls
 * and the number of callbacks. Each test starts with a fresh board and driver and a refilled
 * source buffer, then opens a channel and moves data. Simulated time passes in board.run_for(),
 * which lets a test look at a transfer before and after its end. A simulated device that gives
 * nothing until it is made ready holds a transfer open for as long as a test needs.
 */
#include "common/devices/cdma/cdma.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "common/base/debug/console.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/devices/uart/uart.h"
#include "kits/board/bus.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

// The fields left out are 0: no fixed value, and the same byte order on both sides.
constexpr cdma_config_t memory_copy = {.source_burst = cdma_long_burst,
                                       .destination_burst = cdma_long_burst,
                                       .flow_control = cdma_memory_to_memory,
                                       .source_increment = 1,
                                       .destination_increment = 1};

// A simulated peripheral, whose data register is a byte of on-chip memory. Nothing moves before
// make_device_ready().
constexpr unsigned test_device = 20;
constexpr std::uint32_t data_register = 0xFF210000;
// The widths left out are 0, which means accesses of 1 byte and so fits the device's register.
constexpr cdma_config_t from_device = {.flow_control = cdma_peripheral_to_memory,
                                       .source_peripheral = test_device,
                                       .source_increment = 0,
                                       .destination_increment = 1};

// It is the largest multiple of 32 that fits in a 16-bit byte count: 2047 times 32.
constexpr std::uint32_t piece = 65504;       // the most that one descriptor moves
constexpr std::uint32_t batch = 64 * piece;  // the most that a channel moves without the core

// Larger than the longest transfer, so there are bytes behind it that must stay untouched.
constexpr std::uint32_t room = 5'100'000;
// The alignment puts offset 0 at the beginning of a cache line, which transfers from a device
// require and which gives the offsets in the tests their meaning.
alignas(32) std::uint8_t source[room];
alignas(32) std::uint8_t target[room];

// `completion` is 1 for each call, so the sum is the number of callbacks.
void count(void *counter, std::uint32_t completion)
{
    *static_cast<unsigned *>(counter) += completion;
}

}  // namespace

class Cdma : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cdma_init();
        // Byte i holds i + 1, wrapping after 255, so the first bytes are 1, 2, 3, 4.
        std::iota(std::begin(source), std::end(source), std::uint8_t{1});
    }

    cdma_handle_t open(const cdma_config_t &config)
    {
        cdma_handle_t channel = nullptr;
        EXPECT_EQ(CdmaOpen(CDMA_FIND_CHANNEL, &channel), 0);
        EXPECT_EQ(CdmaSetConfig(channel, &config), 0);
        return channel;
    }

    // Without a callback this waits for the end, with no limit. The context is passed in both
    // cases but matters only to count().
    int copy(cdma_handle_t channel, std::uint32_t offset, std::uint32_t length,
             cdma_callback_t callback = nullptr)
    {
        return CdmaTransfer(channel, bus_address(source), bus_address(target + offset), length, 0,
                            callback, &completions);
    }

    // From now on it takes and gives all that the controller wants.
    void make_device_ready() { board.dma().set_request(test_device, 1); }

    // Starts at 0 in each test, since every test gets a fixture object of its own.
    unsigned completions = 0;
};

TEST_F(Cdma, copies_memory_of_any_length_and_nothing_beside_it)
{
    // The cases include lengths too short for the controller, starts and ends away from a cache
    // line, and lengths around the limits. {28, 36} begins 4 bytes before a line boundary and ends
    // on one, at 64. {0, piece + 5} needs more than one descriptor and leaves an odd tail. The
    // last two exceed a batch, so the channel has to be started again on the way.
    const struct {
        std::uint32_t offset, length;
    } cases[] = {{0, 32},    {0, 10},        {4, 10},    {4, 100},        {28, 36},
                 {0, piece}, {0, piece + 5}, {0, batch}, {32, 5'000'000}, {12, batch + 25}};
    cdma_handle_t channel = open(memory_copy);
    for (const auto &[offset, length] : cases) {
        std::ranges::fill(target, 0);
        EXPECT_EQ(copy(channel, offset, length), static_cast<int>(length));
        // Expected and actual contents are compared over the whole room, so a stray byte before or
        // after the copy is found too.
        std::vector<std::uint8_t> expected(room);
        std::copy_n(source, length, expected.begin() + offset);
        EXPECT_EQ(std::memcmp(target, expected.data(), room), 0) << length << " at " << offset;
    }
}

TEST_F(Cdma, fills_memory_with_a_word)
{
    cdma_config_t fill = memory_copy;
    // With a source that stands still the same word is read again and again, so the bytes 1, 2, 3,
    // 4 repeat. The 103 bytes are 25 words and 3 single bytes.
    fill.source_increment = 0;
    EXPECT_EQ(copy(open(fill), 4, 103), 103);
    for (std::uint32_t i = 0; i < 103; ++i)
        EXPECT_EQ(target[4 + i], source[i % 4]) << i;
    EXPECT_EQ(target[4 + 103], 0);
}

TEST_F(Cdma, calls_back_once_when_all_has_arrived)
{
    cdma_handle_t channel = open(memory_copy);
    EXPECT_EQ(copy(channel, 0, 5'000'000, count), 5'000'000);
    // No simulated time has been allowed to pass yet, so the data must not be there.
    EXPECT_NE(target[100'000], source[100'000]) << "memory moved at once";
    EXPECT_EQ(copy(channel, 0, 32, count), 0) << "the channel took a second transfer";
    EXPECT_EQ(CdmaSetConfig(channel, &memory_copy), -1);
    EXPECT_EQ(CdmaClose(channel), -1);
    board.run_for(100ms);
    EXPECT_EQ(completions, 1);
    EXPECT_EQ(std::memcmp(target, source, 5'000'000), 0);
    // The copy is done within the call, so the count of callbacks stays at 1.
    EXPECT_EQ(copy(channel, 4, 10, count), 10) << "too short for the controller";
    board.run_for(1ms);
    EXPECT_EQ(completions, 1);
    EXPECT_EQ(CdmaClose(channel), 0);
}

TEST_F(Cdma, fills_memory_from_a_device_only_from_a_cache_line_on)
{
    cdma_handle_t channel = open(from_device);
    bus_write8(data_register, 0x5A);
    EXPECT_EQ(
        CdmaTransfer(channel, data_register, bus_address(target + 4), 8, 0, count, &completions), 0)
        << "it doesn't begin at a cache line";
    // The next call waits without a limit, so the device has to be ready beforehand.
    make_device_ready();
    EXPECT_EQ(CdmaTransfer(channel, data_register, bus_address(target), 8, 0, nullptr, nullptr), 8);
    EXPECT_EQ(std::ranges::count(target, 0x5A), 8);
}

TEST_F(Cdma, writes_nothing_after_a_time_out)
{
    cdma_handle_t channel = open(from_device);
    constexpr std::uint32_t length = 64, time_out_ticks = 5;
    // The buffer starts out as zeros, so any byte from the device, 0x5A, would show up in the
    // count below.
    auto *buffer = static_cast<std::uint8_t *>(
        mem_calloc_limited(mem_system, length, 1, cpu_cache_line_size, __FILE__, __LINE__));
    bus_write8(data_register, 0x5A);
    std::uint32_t begin = tx_time_get();
    EXPECT_EQ(CdmaTransfer(channel, data_register, bus_address(buffer), length, time_out_ticks,
                           nullptr, nullptr),
              -1);
    EXPECT_NEAR(tx_time_get() - begin, time_out_ticks, 1);
    // Only now could the device deliver: a transfer that was still alive after the time-out would
    // write to the buffer.
    make_device_ready();
    board.run_for(10ms);
    EXPECT_EQ(std::count(buffer, buffer + length, 0), length);
    mem_free(buffer);
    // The channel must be usable again after a time-out.
    EXPECT_EQ(CdmaTransfer(channel, data_register, bus_address(target), 8, time_out_ticks, nullptr,
                           nullptr),
              8);
    EXPECT_EQ(CdmaClose(channel), 0);
}

TEST_F(Cdma, goes_on_when_a_device_is_late_for_a_callback)
{
    cdma_handle_t channel = open(from_device);
    constexpr std::uint32_t soon = 1;
    // `time_out` has no effect on a transfer with a callback, so this one must still be waiting
    // when the device becomes ready.
    CdmaTransfer(channel, data_register, bus_address(target), 8, soon, count, &completions);
    board.run_for(10ms);
    EXPECT_EQ(completions, 0);
    make_device_ready();
    board.run_for(1ms);
    EXPECT_EQ(completions, 1);
}

TEST_F(Cdma, can_be_halted)
{
    cdma_handle_t channel = open(from_device);
    // The device isn't ready, so the transfer is certainly still under way when it is halted.
    CdmaTransfer(channel, data_register, bus_address(target), 8, 0, count, &completions);
    EXPECT_EQ(CdmaTransferHalt(channel), 0);
    EXPECT_EQ(CdmaTransferHalt(channel), -1);
    make_device_ready();
    board.run_for(1ms);
    EXPECT_EQ(completions, 0);
    EXPECT_EQ(CdmaClose(channel), 0);
}

TEST_F(Cdma, is_either_halted_or_calls_back_however_close_the_end_is)
{
    cdma_handle_t channel = open(memory_copy);
    int halted = 0;
    // The 290 waits, 10 ns apart, move the halt across the end of the copy. Whatever the moment,
    // there must be exactly one outcome: a successful halt and no callback, or a failed halt and
    // one callback.
    for (auto wait = 100ns; wait < 3us; wait += 10ns) {
        completions = 0;
        copy(channel, 0, 512, count);
        board.run_for(wait);
        bool was_halted = CdmaTransferHalt(channel) == 0;
        EXPECT_EQ(completions, was_halted ? 0 : 1) << "after " << wait.count() << " ns";
        if (was_halted)
            ++halted;
    }
    // If every copy had ended before its halt, the loop would have shown nothing about halting.
    EXPECT_GT(halted, 0);
}

TEST_F(Cdma, has_eight_channels)
{
    // One more than there are channels; the last place is for the attempts that fail.
    cdma_handle_t handles[9];
    EXPECT_EQ(CdmaOpen(3, &handles[3]), 0);
    EXPECT_EQ(CdmaOpen(3, &handles[8]), -1);
    // Channel 3 is taken, so the search must step over it and hand out the others in ascending
    // order.
    for (int i : {0, 1, 2, 4, 5, 6, 7}) {
        EXPECT_EQ(CdmaOpen(CDMA_FIND_CHANNEL, &handles[i]), 0);
        EXPECT_EQ(*handles[i], i);
    }
    EXPECT_EQ(CdmaOpen(CDMA_FIND_CHANNEL, &handles[8]), -1);
    // A number beyond the last channel halts the firmware, unlike a channel that is merely taken,
    // which gives -1.
    EXPECT_HALT(CdmaOpen(8, &handles[8]), "Assert");
    CdmaClose(handles[5]);
    EXPECT_EQ(CdmaOpen(CDMA_FIND_CHANNEL, &handles[8]), 0);
    EXPECT_EQ(*handles[8], 5);
}

// Two threads compete for channel 0. Whoever manages to open it must find it ready at once, so
// setting it up may not fail because of what the previous owner left behind.
TEST_F(Cdma, passes_a_channel_on_ready_for_use)
{
    static int turns = 0;
    auto use = [](std::uintptr_t on_board) {
        cdma_handle_t channel;
        for (;;) {
            // The pause grows from 1 us to 1.99 us over 100 turns, so that the urgent thread cuts
            // into the other one's opening and closing at ever different points.
            reinterpret_cast<test_board *>(on_board)->run_for(1us + turns % 100 * 10ns);
            // The other thread has the channel open at this moment. That is no failure, and it
            // doesn't count as a turn.
            if (CdmaOpen(0, &channel) != 0)
                continue;
            EXPECT_EQ(CdmaSetConfig(channel, &memory_copy), 0) << "turn " << turns;
            CdmaClose(channel);
            ++turns;
        }
    };
    static tx_thread urgent;
    threads_start(
        urgent, "urgent", use,
        {.priority = 10, .time_slice = 0, .argument = reinterpret_cast<std::uintptr_t>(&board)});
    cdma_handle_t channel;
    while (turns < 1000 && !HasFailure()) {
        if (CdmaOpen(0, &channel) == 0)
            CdmaClose(channel);
    }
}

TEST_F(Cdma, halts_on_addresses_that_it_cannot_serve)
{
    cdma_handle_t channel = open(memory_copy);
    // Both addresses lie in `source`, and each call below breaks only one rule. Moving 100 bytes
    // from 0 to 96 overlaps by the 4 bytes 96 to 99.
    auto move = [&](std::uint32_t from, std::uint32_t to) {
        CdmaTransfer(channel, bus_address(source) + from, bus_address(source) + to, 100, 0, nullptr,
                     nullptr);
    };
    EXPECT_HALT(move(2, 200), "CdmaProcess: Source address is not 4 byte aligned");
    EXPECT_HALT(move(0, 202), "CdmaProcess: Destination address is not 4 byte aligned");
    EXPECT_HALT(move(0, 96), "CdmaProcess: Src/Dest overlap error");
    EXPECT_HALT(move(96, 0), "CdmaProcess: Src/Dest overlap error");
}

TEST_F(Cdma, reports_an_address_where_nothing_answers)
{
    cdma_handle_t channel = open(memory_copy);
    // The control word asks for 64 bytes. It is written by hand because a descriptor brings its
    // own and the channel's isn't used.
    const cdma_descriptor_t from_nowhere = {
        .source = 0x50000000,
        .destination = bus_address(target),
        .control = 64 << ctrl_count_shift | ctrl_source_increment | ctrl_destination_increment};
    EXPECT_EQ(CdmaDescriptorTransfer(channel, &from_nowhere, count, &completions), 0);
    board.run_for(1ms);
    // The failed access still ends the transfer with a callback; the simulation notes it as one
    // misuse.
    EXPECT_EQ(completions, 1);
    EXPECT_EQ(machine::misuse_count(), 1);
}

TEST_F(Cdma, writes_a_chain_at_the_pace_of_a_device)
{
    cdma_handle_t channel = open(memory_copy);
    cdma_chain_t *chain = CdmaChainCreate(2, 2);
    const std::uint32_t words[] = {1, 2, 3, 4};
    CdmaChainAddDescriptor(chain, data_register, words, 2);
    CdmaChainAddDescriptor(chain, data_register + 8, words + 2, 2);
    // Both descriptors are in use and the words are used up as well, but the check of the
    // descriptors comes first.
    EXPECT_HALT(CdmaChainAddDescriptor(chain, data_register, words, 1), "count < chain->capacity");
    // Cleared so that the 4 read at the end can only come from the second descriptor's last word.
    bus_write32(data_register + 12, 0);
    EXPECT_EQ(CdmaChainTransfer(channel, chain, test_device, count, &completions), 0);
    EXPECT_EQ(CdmaChainTransfer(channel, chain, test_device, count, &completions), -1);
    board.run_for(1ms);
    // Although the channel was set up for copying memory, the chain has to wait for the device.
    EXPECT_EQ(completions, 0);
    make_device_ready();
    board.run_for(1ms);
    EXPECT_EQ(completions, 1);
    EXPECT_EQ(bus_read32(data_register), 1);
    EXPECT_EQ(bus_read32(data_register + 12), 4);
    CdmaChainFree(chain);
}

TEST_F(Cdma, tests_itself_on_command)
{
    uart_init();
    dbg_init();
    dbg_uart_output_enable();
    // The capitals show that the argument is compared without regard to case.
    run_command("cdma CHAIN");
    board.run_for(50ms);
    EXPECT_THAT(board.take_console(), testing::HasSubstr("cdma chain test exit fail cnt = 0"));
}
