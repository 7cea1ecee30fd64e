#include "common/devices/spi/spi.h"

#include <algorithm>
#include <vector>

#include "common/devices/cdma/cdma.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

// Answers each frame with its complement, and remembers what came.
class mirror : public machine::spi_device {
public:
    void select() override { selected = true; }
    std::uint16_t exchange(std::uint16_t frame) override
    {
        frames.push_back(frame);
        return static_cast<std::uint16_t>(~frame);
    }
    void deselect() override { selected = false; }

    bool selected = false;
    std::vector<std::uint16_t> frames;
};

constexpr spi_bus_config_t slow_bytes = {.frequency_in_khz = 1000,
                                         .clk_phase = spi_clk_ph_high,
                                         .clk_polarity = spi_clk_pol_low,
                                         .data_frame_size = spi_dfs_08,
                                         .endian = spi_ab_to_ab,
                                         .dma_option = spi_dma_option_disabled};

constexpr std::uint32_t size = 64;
alignas(32) std::uint8_t sent[size];
alignas(32) std::uint8_t received[size];

}  // namespace

class Spi : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cdma_init();
        spi_init();
        board.spi().connect(0, device);
        spi_open(0, 0, &spi);
        for (std::uint32_t i = 0; i < size; ++i)
            sent[i] = static_cast<std::uint8_t>(5 * i + 1);
    }

    void set(spi_bus_config_t config, spi_dma_option_t dma = spi_dma_option_disabled)
    {
        config.dma_option = dma;
        EXPECT_EQ(spi_set_config(spi, &config), 0);
    }

    // Expects that the device has exchanged all bytes since the last call.
    void expect_exchange()
    {
        EXPECT_EQ(device.frames.size(), size);
        EXPECT_TRUE(std::ranges::equal(device.frames, sent));
        EXPECT_TRUE(
            std::ranges::equal(received, sent, {}, {}, [](int byte) { return ~byte & 0xFF; }));
        device.frames.clear();
        std::ranges::fill(received, 0);
    }

    static void count(void *calls, int status)
    {
        EXPECT_EQ(status, 0);
        ++*static_cast<int *>(calls);
    }

    mirror device;
    spi_handle_t *spi = nullptr;
};

// The bus clock of 198 MHz is divided by an even number, the largest of which leaves 3 kHz.
TEST_F(Spi, runs_no_faster_than_asked_unless_that_is_too_slow_for_it)
{
    const struct {
        std::uint32_t asked, actual;
    } cases[] = {{1000, 1000}, {3000, 3000}, {40000, 33000}, {1, 3}, {200000, 99000}};
    for (const auto &sample : cases) {
        spi_bus_config_t config = slow_bytes;
        config.frequency_in_khz = sample.asked;
        set(config);
        EXPECT_EQ(spi_get_frequency(spi), sample.actual);
    }
}

TEST_F(Spi, exchanges_bytes_by_the_core_and_by_dma)
{
    set(slow_bytes);
    spi_set_cs(spi, spi_cs_state_enabled);
    EXPECT_TRUE(device.selected);
    EXPECT_EQ(spi_transfer_cpu(spi, size, sent, received), 0);
    expect_exchange();
    EXPECT_HALT(spi_transfer_dma(spi, size, sent, received, nullptr, nullptr),
                "spi_dma_option_enabled == my_handle->bus_config.dma_option");
    spi_set_cs(spi, spi_cs_state_disabled);
    EXPECT_FALSE(device.selected);

    set(slow_bytes, spi_dma_option_enabled);
    spi_set_cs(spi, spi_cs_state_enabled);
    EXPECT_EQ(spi_transfer_dma(spi, size, sent, received, nullptr, nullptr), 0);
    expect_exchange();
    int calls = 0;
    EXPECT_EQ(spi_transfer_dma(spi, size, sent, received, count, &calls), 0);
    EXPECT_EQ(calls, 0);
    board.run_for(1ms);
    EXPECT_EQ(calls, 1);
    expect_exchange();
    EXPECT_EQ(spi_transfer_dma(spi, 8, sent, received + 4, nullptr, nullptr), -1)
        << "the buffer doesn't begin at a cache line";
    EXPECT_TRUE(device.frames.empty());
    spi_set_cs(spi, spi_cs_state_disabled);

    EXPECT_HALT(spi_close(spi), "spi_dma_option_disabled == my_handle->bus_config.dma_option");
    set(slow_bytes);
    EXPECT_EQ(spi_close(spi), 0);
    EXPECT_EQ(machine::misuse_count(), 0);
}

TEST_F(Spi, orders_the_bytes_of_long_frames_as_set)
{
    alignas(4) static const std::uint8_t bytes[] = {0x12, 0x34};
    const struct {
        spi_endian_t endian;
        std::uint16_t frame;
    } cases[] = {{spi_ab_to_ab, 0x3412}, {spi_ab_to_ba, 0x1234}};
    for (const auto &sample : cases) {
        spi_bus_config_t config = slow_bytes;
        config.data_frame_size = spi_dfs_16;
        config.endian = sample.endian;
        set(config, spi_dma_option_enabled);
        spi_set_cs(spi, spi_cs_state_enabled);
        spi_transfer_cpu(spi, 2, bytes, received);
        spi_transfer_dma(spi, 2, bytes, received + 32, nullptr, nullptr);
        spi_set_cs(spi, spi_cs_state_disabled);
        EXPECT_THAT(device.frames, testing::ElementsAre(sample.frame, sample.frame));
        for (std::uint8_t *answer : {received, received + 32}) {
            EXPECT_EQ(answer[0], 0xFF - bytes[0]);
            EXPECT_EQ(answer[1], 0xFF - bytes[1]);
        }
        device.frames.clear();
    }
}

TEST_F(Spi, sends_ones_and_drops_the_answer_when_there_are_no_buffers)
{
    set(slow_bytes, spi_dma_option_enabled);
    spi_set_cs(spi, spi_cs_state_enabled);
    spi_dummy_transfer(spi);
    spi_transfer_dma(spi, 3, nullptr, nullptr, nullptr, nullptr);
    spi_transfer_cpu(spi, 1, nullptr, received);
    EXPECT_THAT(device.frames, testing::ElementsAre(0xFF, 0xFF, 0xFF, 0xFF, 0xFF));
    EXPECT_EQ(received[0], 0) << "the answer to ones";
}

TEST_F(Spi, gives_a_device_to_one_client)
{
    spi_handle_t *second;
    EXPECT_EQ(spi_open(0, 0, &second), -1);
    EXPECT_HALT(spi_transfer_cpu(spi, 1, sent, received), "true == my_handle->transfer_active");
    EXPECT_HALT(spi_open(0, 1, &second), "true == found_device");
    spi_close(spi);
    EXPECT_EQ(spi_open(0, 0, &second), 0);
    EXPECT_EQ(second, spi);
}

TEST_F(Spi, is_tested_by_its_command)
{
    EXPECT_THAT(run_command("spi info"), testing::StartsWith("SPI Bus 0, Slave 0 Open"));
    EXPECT_THAT(run_command("spi test"), testing::HasSubstr("SPI TEST COMPLETE...PASSED!"));
    EXPECT_THAT(run_command("spi test dma"), testing::HasSubstr("Skipping Block 0"));
    EXPECT_TRUE(device.frames.empty()) << "a device in use was tested";
    spi_close(spi);
    EXPECT_THAT(run_command("spi info"), testing::StartsWith("SPI Bus 0, Slave 0 Closed \n"));
    // What is received is the complement of what was sent.
    const struct {
        const char *command, *answer;
    } cases[] = {
        {"spi test", "SPI TEST COMPLETE...PASSED!\n"},
        {"spi test cpu", "SPI TEST COMPLETE...CPU PASSED!\n"},
        {"spi test dma", "i:255,tx:0xff,rx:0x 0\nSPI TEST COMPLETE...DMA PASSED!\n"},
        {"spi test lcd2", "LCD display... PASSED!\n"},
        {"spi test clr1", "CLEAN LCD display... PASSED!\n"},
        {"spi test key", "read_buffer[0]=0x7f,read_buffer[1]=0xff,read_buffer[2]=0xfe"},
        {"spi test foo", "Bad test parameter: foo\n"},
        {"spi", "'spi test dma' - runs only the dma spi tests\n"},
    };
    for (const auto &[command, answer] : cases)
        EXPECT_THAT(run_command(command), testing::HasSubstr(answer)) << command;
    EXPECT_EQ(machine::misuse_count(), 0);
    EXPECT_EQ(spi_open(0, 0, &spi), 0) << "a test left the device open";
}
