// Pictures are tested with the generators. Here is what those don't reach.
#include "common/devices/pipr/pipr.h"

#include <numeric>

#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/th_halftone_config.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/devices/pipr/stages.h"
#include "common/pages/media/media.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::HasSubstr;
using testing::Not;

// Tests the pipeline on the fixture's board in two ways: by shell commands, judged by the text
// they print, and by direct calls to the driver. SetUp() runs before each test, so that both the
// shell and the driver are ready. TearDown() then demands that no "uncached" memory is still
// allocated and that the machine counted no misuse, so a test can fail there although its own
// expectations held. Each test must therefore close what it opens.
class Pipr : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        pipr_init();
    }

    void TearDown() override
    {
        EXPECT_EQ(mlimiter_by_name("uncached")->current, 0u);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }
};

TEST_F(Pipr, passes_its_self_tests)
{
    // Each string is passed on as it stands, so "6 3" gives test 6 a further argument. Completion
    // alone isn't enough: a transfer can end with wrong data, which is why the answer must also
    // lack ", input ".
    for (std::string test : {"1", "2", "3", "5", "6 3", "7", "8", "9", "12", "13", "29"}) {
        std::string answer = run_command(("pipr piprtest " + test).c_str());
        EXPECT_THAT(answer, HasSubstr("ODMA COMPLETED")) << test;
        EXPECT_THAT(answer, Not(HasSubstr(", input "))) << test << " found a difference";
    }
    run_command("pipr piprtest 4");  // has no result: TearDown() sees what it leaves behind
    EXPECT_THAT(run_command("pipr piprtest 14"), HasSubstr("PIPR illegal test value!"));
}

TEST_F(Pipr, takes_no_edge_strength_beyond_its_range)
{
    EXPECT_THAT(run_command("edger scale 255"), HasSubstr("Edge Strength scale factor 255"));
    // 300 doesn't fit the 8 bits of the scale. Cut down to them it would become 44, so the command
    // has to refuse it.
    EXPECT_THAT(run_command("edger scale 300"), HasSubstr("Must specify a scale value!"));
}

TEST_F(Pipr, reports_buffers_in_order_and_starts_late_ones_by_itself)
{
    // Three rows of 16 bytes make 48, so the values 1 to 48 don't wrap. Each byte is unique and
    // differs from the zeros that the static `to` starts with, so a missing or misplaced byte
    // shows.
    constexpr std::uint32_t width = 16, count = 3;
    static std::uint8_t from[count * width], to[count * width];
    // Static, because the callback is a plain function pointer: its lambda can't capture a local
    // variable.
    static std::vector<void *> reported;
    std::iota(std::begin(from), std::end(from), 1);

    pipr_handle_t *pipr, *again;
    pipr_idma_handle_t *input;
    raster_odma_handle_t *output;
    ASSERT_EQ(pipr_open(&pipr), 0);
    EXPECT_EQ(pipr_open(&again), -1);
    pipr_pipe_set_config(pipr, &pipr_pipe_cfg_array[dots_of_8_bits]);
    ASSERT_EQ(pipr_idma_open(&input, 1), 0);
    ASSERT_EQ(raster_odma_open(&output, 0), 0);
    // A refused open returns before it writes the handle, so `output` still holds the good one.
    EXPECT_EQ(raster_odma_open(&output, 0), -1);
    raster_odma_set_input_data_width(output, 8);
    pipr_idma_set_line_width_in_bytes(input, width);
    raster_odma_set_line_width_in_bytes(output, width);
    raster_odma_register_callback(
        output, [](dma_config_data_t *record, auto) { reported.push_back(record->buffer); });

    // The driver keeps pointers to these records until the callback has had them, so they must
    // outlive the transfer.
    dma_config_data_t records[count];
    for (std::uint32_t i = 0; i < count; ++i)
        raster_odma_add_input_buffer(output, to + i * width, width, 1, i == 0, false, &records[i]);
    // The output starts before the input, so that it has buffers when the first bytes arrive.
    raster_odma_start_xfer(output);
    // The input is split into 5 and 43 bytes while the output rows have 16, so the first row is
    // filled from two input buffers. The second part is added after the start and no further start
    // follows: the driver has to go on to it unaided.
    constexpr std::uint32_t first_part = 5;  // ends in the middle of a row
    pipr_idma_add_input_buffer(input, from, first_part, true, false, nullptr);
    pipr_idma_start_xfer(input);
    pipr_idma_add_input_buffer(input, from + first_part, sizeof from - first_part, false, true,
                               nullptr);
    raster_odma_wait_for_desc_done(0);

    EXPECT_THAT(to, testing::ElementsAreArray(from));
    EXPECT_THAT(reported, testing::ElementsAre(to, to + width, to + 2 * width));
    pipr_idma_close(input);
    raster_odma_close(output);
    pipr_close(pipr);
}

TEST_F(Pipr, takes_every_configuration_but_refuses_a_value_that_is_too_large)
{
    pipr_handle_t *pipr;
    pipr_open(&pipr);
    auto try_mip = [](mip_cfg_t *cfg, pipr_pipe_kind kind) {
        mip_handle_t *mip = nullptr;
        ASSERT_EQ(mip_open(&mip), 0);
        mip_select_tecm_config(mip, cfg, media_type_light);  // counts as recycled paper
        mip_set_config(mip, cfg, kind);
        mip_close(&mip);
    };
    for (const pipr_pipe_cfg_t &cfg : pipr_pipe_cfg_array) {
        pipr_pipe_set_config(pipr, &cfg);
        try_mip(cfg.mip, cfg.top->kind);
    }
    for (const pipr_mip_pipe_cfg_t &cfg : pipr_mip_pipe_cfg_array)
        try_mip(cfg.mip, cfg.top->kind);
    // Two digits of this word depend on the paper: 3 and 3 for recycled, otherwise 8 and 5.
    EXPECT_EQ(mip_settings_m2.tie_lut[1084] & 0xF00F, 0x3003u) << "isn't set for recycled paper";

    th_halftone_cfg_t too_large = th_halftone_small_cell_cfg;
    // 8 needs a fourth bit, as three hold at most 7. The setting is changed in a copy, which
    // leaves the shared configuration intact.
    too_large.tcr_b7_9 = 8;  // of three bits
    EXPECT_EQ(th_halftone_set_config(&too_large, true), -1);
    pipr_close(pipr);
}
