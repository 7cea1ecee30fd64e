// Colours are tested with the generators. Here is what those don't reach.
#include "common/devices/pipp/pipp.h"

#include <random>

#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::HasSubstr;

namespace {

// Sixteen steps of 16 levels along each colour, with a node at both ends.
constexpr std::uint32_t nodes = 17;
std::uint32_t table[nodes * nodes * nodes];

// Gives 0, 16, 32 and so on up to 240. Node 16 would be 256, which doesn't fit into a byte of the
// table, so it becomes 255.
std::uint32_t level_of(std::uint32_t node)
{
    return std::min(node * 16, 255u);
}

}  // namespace

class Pipp : public board_test {
protected:
    // With this table, cyan, magenta and yellow repeat red, green and blue, and black is the least
    // of the three. Only tetrahedral interpolation gets that right between the nodes.
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        pipp_init();
        // Takes the index apart with blue as the fastest digit. Entry 307 is 289 + 17 + 1, so each
        // colour is at node 1 and the entry is 0x10101010.
        for (std::uint32_t i = 0; i < std::size(table); ++i) {
            auto red = level_of(i / nodes / nodes), green = level_of(i / nodes % nodes),
                 blue = level_of(i % nodes);
            table[i] = red << 24 | green << 16 | blue << 8 | std::min({red, green, blue});
        }
        sc_csc_set_color_table(table);
    }

    // Runs after every test of the fixture, so each one must give back its uncached memory and
    // leave no misuse counted by the machine.
    void TearDown() override
    {
        EXPECT_EQ(mlimiter_by_name("uncached")->current, 0u);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }
};

TEST_F(Pipp, converts_strips_of_any_height_with_and_without_overlapping_windows)
{
    constexpr std::uint32_t width = 50, rows = 48;
    static std::uint8_t rgb[rows][width][3], planes[NUM_PIPP_ODMA_CHANNELS][rows][width];
    std::minstd_rand random;
    constexpr std::uint32_t linear_levels = 240;  // the table's last step is shorter
    // Levels stay at 239 or below, under node 15. Above it, the table rises by 15 over 16 levels,
    // and the output wouldn't repeat the input exactly. The generator has its default seed, so a
    // failure can be repeated.
    std::generate_n(&rgb[0][0][0], sizeof rgb, [&] { return random() % linear_levels; });

    for (color_pipe_index mode : {color_to_planes, color_to_planes_with_trapping}) {
        std::uint32_t rows_in = 0, rows_out = 0;
        // Otherwise the second mode could pass on what the first one left behind.
        std::fill_n(&planes[0][0][0], sizeof planes, 0);
        // The heights must add up to `rows`: 9 + 10 + 8 + 13 + 8 = 48. Only then is is_last set,
        // on the fifth strip.
        for (std::uint32_t strip_rows : {9, 10, 8, 13, 8}) {
            bool is_last = rows_in + strip_rows == rows;
            pipp_idma_handle_t *input;
            pipp_odma_handle_t *outputs[NUM_PIPP_ODMA_CHANNELS];
            ASSERT_EQ(pipp_idma_open(&input, 0), 0);
            color_pipe_set_config(&color_pipe_cfg_array[mode]);
            // Lines left over from earlier strips count towards this one. A strip can therefore
            // give more or fewer lines than it brings, which is why rows_in and rows_out are
            // counted separately.
            std::uint32_t total = strip_rows + pipp_idma_get_remainder_lines(input);
            std::uint32_t lines = pipp_idma_get_output_lines(input, total, is_last);
            pipp_idma_set_line_width_in_bytes(input, 3 * width);
            pipp_idma_add_input_buffer(input, total, rgb[rows_in], rows_in == 0, is_last, nullptr);
            pipp_idma_start_xfer(input);
            for (std::uint32_t chan = 0; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
                ASSERT_EQ(pipp_odma_open(&outputs[chan], chan), 0);
                pipp_odma_set_line_width_in_bytes(outputs[chan], width);
                pipp_add_output_dma_buffer(outputs[chan], planes[chan][rows_out], lines * width,
                                           nullptr);
                pipp_odma_start_xfer(outputs[chan]);
            }
            // The waits have a loop of their own, so that all four planes have a buffer and are
            // started before the first wait.
            for (std::uint32_t chan = 0; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
                pipp_odma_wait_for_desc_done(chan);
                pipp_odma_close(outputs[chan]);
            }
            pipp_idma_close(input);
            rows_in += strip_rows;
            rows_out += lines;
        }
        // Whatever was held back on the way must have come out with the last strip.
        ASSERT_EQ(rows_out, rows);
        for (std::uint32_t i = 0; i < rows * width; ++i) {
            auto [r, g, b] = rgb[i / width][i % width];
            auto got = [&](int chan) { return planes[chan][i / width][i % width]; };
            // For example, red 10, green 200 and blue 30 must give 10, 200, 30 and 10 in the four
            // planes.
            ASSERT_EQ((std::array{got(0), got(1), got(2), got(3)}),
                      (std::array{r, g, b, std::min({r, g, b})}))
                << "mode " << mode << ", pixel " << i;
        }
    }
    // Neighbours lie in different banks, and every eighth entry in the same one.
    constexpr std::uint32_t bank_1 = 1 << 10;
    // Entries 1 and 9 lie in the first row of the table, where slot and entry are equal. Divided
    // by the eight banks, both leave 1, so they are words 0 and 1 of bank 1.
    std::uint32_t words[2];
    sc_csc_read_lut(bank_1, 2, words);
    EXPECT_THAT(words, testing::ElementsAre(table[1], table[9]));
}

TEST_F(Pipp, runs_its_self_tests_and_prints_its_memory)
{
    // Also shows that each test released its channels: if input channel 0 were still taken, the
    // next test would open no output and print no address.
    for (char test = '1'; test <= '7'; ++test)
        EXPECT_THAT(run_command((std::string{"pipp pipptest "} + test).c_str()),
                    HasSubstr("output data is at"));
    EXPECT_THAT(board.take_console(), testing::Not(HasSubstr("BUSY")));
    // The last test has loaded the tables of color_reg_enhance_trapping.
    EXPECT_THAT(run_command("pipp dumpregs cre"), HasSubstr("Black Fade LUT entry 31 = 31\n"));
    EXPECT_THAT(run_command("pipp dumpmem 0x1000 40"), HasSubstr("0x1000 is no memory"));
    EXPECT_THAT(run_command("pipp dumpmem 1000 all"), HasSubstr("Must specify an address"));
}
