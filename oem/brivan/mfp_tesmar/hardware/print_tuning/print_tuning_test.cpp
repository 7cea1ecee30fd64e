/*
 * Sends command lines to the tuning commands "uedcfg", "thcfg" and "trap", compares how each
 * answer begins, then reads the settings behind them to see what was really written. The lines of
 * a list depend on their order: "ued_tune" and "th_tune" decide which settings the later lines
 * change. The init calls in SetUp reset that choice and the halftones' input tables, but not the
 * other settings of "uedcfg" and "thcfg". The tests at the end do without the fixture and check
 * the tables themselves: their order, their sums and their ends.
 */
#include <algorithm>
#include <vector>

#include "common/base/shell/cmd.h"
#include "common/devices/config/accumulator_config.h"
#include "common/devices/config/color_reg_enhance_config.h"
#include "common/devices/config/th_halftone_config.h"
#include "common/devices/config/ued_config.h"
#include "common/pages/job/print_records.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

struct answer {
    const char *line;
    const char *text;  // what the answer begins with
};

}  // namespace

class PrintTuning : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        // The init functions below register commands, so the shell is set up before them.
        cmd_init();
        for (int i = 0; i < 2; ++i) {  // the drivers start them whenever power comes back
            // The second round also shows that registering again still gives CMD_OK, which this
            // function and th_halftone_cfg_init assert.
            ued_cfg_init();
            th_halftone_cfg_init();
            color_reg_enhance_cfg_init();
        }
    }

    // Runs the lines in the order given, on the same settings. Only the beginning of an answer has
    // to match, so a long dump or help text can be checked by its first lines. A failure names the
    // command line.
    void expect(std::initializer_list<answer> answers)
    {
        for (const answer &expected : answers)
            EXPECT_THAT(run_command(expected.line), StartsWith(expected.text)) << expected.line;
    }
};

// Mixes accepted and refused lines. The detour to cyan and back shows that "ued_tune" redirects
// the writes: all the checks below read black's settings.
TEST_F(PrintTuning, sets_the_error_diffusion)
{
    expect({
        {"uedcfg wgt 7 5", "weights[7] set to 5\n"},
        {"uedcfg thresh 29 100", "threshold[29] set to 100\n"},
        {"uedcfg thresh 30 1", "Index OUT OF RANGE (30)!\n"},
        {"uedcfg dwgt -1 1", "Index OUT OF RANGE (-1)!\n"},
        {"uedcfg size 3", "Must specify a index and value!\n"},
        {"uedcfg size 3 1x", "Must specify a index and value!\n"},
        {"uedcfg noise 4 13", "ued noise enable 4 1 with value 5\n"},
        {"uedcfg ued_tune c", "Set tuning UED to: CYAN\n"},
        {"uedcfg diff 0 9", "diffusion[0] set to 9\n"},
        {"uedcfg ued_tune k", "Set tuning UED to: MONO\n"},
        {"uedcfg", "UED configuration command options:\n"},
    });
    const std::uint32_t *fields = ued_mono_cfg.fields;
    EXPECT_EQ(fields[ued_weights + 7], 5u);
    EXPECT_EQ(fields[ued_threshold + 29], 100u);
    // Density 0 still has its default, so the refused index 30 didn't spill out of the thresholds.
    EXPECT_EQ(fields[ued_density], 0u) << "there is no threshold 30";
    EXPECT_EQ(fields[ued_diffusion], 1u) << "cyan's went to black";
    EXPECT_EQ(fields[ued_noise_enable], 1u);
    EXPECT_EQ(fields[ued_noise_value], 5u) << "three bits of 13";
    std::string dump = run_command("uedcfg dump");
    // The last row of thresholds: 255, 255, 213 and 128 are defaults, and the 100 set above
    // replaced 43.
    EXPECT_THAT(dump, HasSubstr("0xff 0xff 0xd5 0x80 0x64\nDensity\n0x0 0x0 0x0 0x0 0x0\n"));
    EXPECT_THAT(dump, HasSubstr("Dweights\n0x70 0x30 0x50 0x10\n0x0 0x0 0x0 0x0\nWeights\n"));
}

// Tunes the 600 dpi halftone, which is chosen after SetUp, until "th_tune m" moves on to magenta.
// The dump therefore shows magenta's thresholds, 0x0200 = 512 and 0xFF00 = 65280, and its
// untouched input table.
TEST_F(PrintTuning, sets_the_threshold_halftone)
{
    th_halftone_cfg_t &mono = th_halftone_cfgs[th_mono_600_dpi];
    // Copied before the commands run, because in_lut[0] points to the very table that "inlut0"
    // overwrites.
    std::uint16_t darkest = mono.in_lut[0][255];
    expect({
        {"thcfg inlut0 255 7", "inlut index: 255, value is 7\n"},
        {"thcfg inlut0 256 7", "Index OUT OF RANGE for in LUT!\n"},
        {"thcfg thhi1 513", "threshold hi 1 set to 513\n"},
        {"thcfg thhi1 70000", "Must specify a threshold number!\n"},
        {"thcfg pw 15", "threshold alt lut pulse width to 15\n"},
        {"thcfg edge 16", "illegal value 16\n"},
        {"thcfg mix_off 0", "threshold alt lut mix alt lut:  0\n"},
        {"thcfg th_tune m", "Set tuning halftone to: MAGENTA\n"},
        {"thcfg dump",
         "threshold low 0 512\nthreshold hi 0 65280\nin lut 0:    0  135  138  141\n"},
    });
    EXPECT_EQ(mono.in_lut[0][255], 7);
    EXPECT_EQ(mono.ttr_hi[1], 513);
    EXPECT_EQ(mono.tter_lo, 15);
    EXPECT_EQ(mono.tter_hi, 0);
    EXPECT_EQ(mono.tcr_b18, 0);
    // Magenta is still chosen here, yet the 600 dpi table comes back too, since "inlut_def"
    // refills the tables of all halftones.
    run_command("thcfg inlut_def");
    EXPECT_EQ(mono.in_lut[0][255], darkest);
}

// Each refused value lies just outside what is accepted, such as 256 beside 255, and the checks
// read what the accepted lines left behind.
TEST_F(PrintTuning, sets_the_trapping)
{
    const color_reg_enhance_cfg_t &cfg = color_reg_enhance_trapping;
    expect({
        {"trap enable 1", "trap enable set to 1\n"},
        {"trap enable 2", "trap enable illegal value 2\n"},
        {"trap 2_pix 2", "illegal value 2\n"},
        {"trap thresh y 44", "threshold y  set to 44\nSet to: YELLOW\n"},
        {"trap thresh x 44", "ILLEGAL COLOR SPECIFIED\n"},
        {"trap min_k 256", "Illegal value for Minimum K line threshold\n"},
        {"trap min_k 255", "Minimum K value set to 255\n"},
    });
    EXPECT_EQ(cfg.trap_b31, 1);
    EXPECT_EQ(cfg.cre_b31, 0);
    EXPECT_EQ(cfg.trap_threshold[2], 44);
    EXPECT_EQ(cfg.trap_black_line_threshold, 255);
}

TEST(HalftoneTables, grow_with_the_tone)
{
    // The tables start out as zeros, and no SetUp fills them here. Without this call no threshold
    // could lie below the last tone.
    th_halftone_restore_inluts();
    for (const th_halftone_cfg_t &cfg : th_halftone_cfgs) {
        const std::uint16_t *tones = cfg.in_lut[0];
        EXPECT_TRUE(std::is_sorted(tones, tones + th_levels));
        for (int cell : {0, 1}) {
            // Each pixel of a cell turns black at a tone of its own, the last one before full
            // black.
            unsigned pixels = cfg.tmcr_a[cell] * cfg.tmcr_b[cell];
            std::vector<unsigned> thresholds;
            // The mask drops the flag bits 16 and 28 and keeps the threshold.
            for (unsigned i = 0; i < pixels; ++i)
                thresholds.push_back(cfg.ucell_lut[cell][i] & 0xFFFF);
            // Sorting puts equal thresholds side by side for adjacent_find and the highest one
            // last. In the cell of 3 by 6, the last pixel starts at 255 * 17 / 18, about 240.8,
            // which gives 1014, below the 1076 of full black.
            std::ranges::sort(thresholds);
            EXPECT_EQ(std::ranges::adjacent_find(thresholds), thresholds.end());
            EXPECT_LT(thresholds.back(), tones[th_levels - 1]);
        }
    }
}

TEST(HalftoneTables, fill_pixels_of_two_bits_evenly)
{
    const std::uint8_t *lut = th_halftone_cfgs[th_cyan].alt_lut;
    unsigned before = 0;
    for (int level = 0; level < 64; ++level) {
        // Four bytes, each with two counts from 0 to 3.
        unsigned parts = 0;
        // The upper count isn't masked, so a stray bit in the top half of a byte would also spoil
        // the sum.
        for (int i = 0; i < 4; ++i)
            parts += (lut[4 * level + i] >> 2) + (lut[4 * level + i] & 3);
        // For level 10, (480 + 63) / 126 = 4, as 3.81 rounds to 4.
        EXPECT_EQ(parts, (level * 24 * 2 + 63) / 126) << level;  // level * 24 / 63, rounded
        EXPECT_GE(parts, before);
        before = parts;
    }
    // The last byte of level 63, whose 24 parts give each of the eight counts 3: 3 * 4 + 3 = 15.
    EXPECT_EQ(lut[255], 0x0F) << "two counts of 3";
}

// Only the two ends of black's table are checked, for channels 0 and 1.
TEST(AccumulatorTables, go_from_white_to_black)
{
    for (unsigned channel : {0, 1}) {
        const std::uint8_t *amounts = accumulator_config_get_lut(channel, COLOR_BLACK);
        EXPECT_EQ(amounts[0], 0);
        EXPECT_EQ(amounts[255], 255);
    }
}
