/*
 * Programs the colour shift, which treats the three colours of a strip by separate modes and
 * multipliers, and the colour statistics, which have margins, thresholds and four memories of
 * results. The settings live in the registers alone; no copy is kept here. Each half has a reset
 * that first takes its part out of action, then setters, and a switch of its own that puts it to
 * work: piecs_set_bypass() and pie_cstats_enable(). The statistics setters refuse values too wide
 * for their field, since several fields share a register.
 */
#include "common/scan/enhancement/pie_color.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

enum color_shift_register : std::uint32_t {
    CCSCR = 0xF96EC000,
    CCSMMR = 0xF96EC004,   // modes
    CCSMWR = 0xF96EC008,   // multipliers
    CCSLSSR = 0xF96EC00C,  // what this one and the next two hold isn't known
    CCSLSR = 0xF96EC010,
    CCSRSR = 0xF96EC014,
};

// Fields of CCSCR.
constexpr register_field unknown_mode_off = {1, 1, 0};
// A place is the lowest bit and the width. Rounding takes bits 2 and 3, and strip_rows takes bits
// 4 to 8, which hold at most 31.
constexpr register_place rounding{2, 2};
constexpr register_place strip_rows{4, 5};
// What the registers hold after a reset.
constexpr std::uint32_t ccscr_reset = 0x83, ccsmmr_reset = 0x111;

enum statistics_register : std::uint32_t {
    CSTATS_CFG = 0xF96F8000,
    CSTATS_LM = 0xF96F8004,
    CSTATS_RM = 0xF96F8008,
    CSTATS_STW = 0xF96F8010,
    CSTATS_TR2 = 0xF96F8018,
    CSTATS_CFGB = 0xF96F8028,
    CSTATS_REV0 = 0xF96F8030,
};
// Bits 0, 1 and 6, or 0x43, are switched together. The mono bit and the strip height in the same
// register lie outside them.
constexpr std::uint32_t cstats_enable_bits = 1u << 0 | 1u << 1 | 1u << 6;
constexpr unsigned cstats_mono_bit = 4;
// Six bits from bit 8 on, so a strip of at most 63 rows. The 18 bits of row_pixels reach up to
// 262143.
constexpr register_place strip_height{8, 6};  // of CSTATS_CFG
constexpr register_place row_pixels{0, 18};   // of CSTATS_LM, CSTATS_RM and CSTATS_STW
// Fields of CSTATS_TR2.
constexpr register_place black_threshold{0, 8};
constexpr register_place white_threshold{8, 8};
constexpr register_place rgb_threshold{16, 8};
constexpr std::uint32_t cstats_cfg_reset = 0x8000;

struct statistics_memory {
    std::uint32_t address;
    int words;
};
// The position is the `idx` of the functions below. Number 3 differs from the others in having a
// size of its own.
constexpr statistics_memory statistics_memories[] = {{0xF96F8200, PIE_CSTATS_SRAM_SIZE},
                                                     {0xF96F8400, PIE_CSTATS_SRAM_SIZE},
                                                     {0xF96F8600, PIE_CSTATS_SRAM_SIZE},
                                                     {0xF96F8800, PIE_CSTATS_NONWHITE_SRAM_SIZE}};

const statistics_memory &memory_of(const char *caller, int idx, int sram_size)
{
    // Logged ahead of the checks, so that the log shows the values that made one of them halt.
    scanlog_print2("%s idx=%d size=%d\n", caller, idx, sram_size);
    DBG_ASSERT_TEXT_VALUE("0", idx >= 0 && idx <= 3, idx);
    // The size must match exactly, so a caller can't ask for part of a memory.
    if (idx == 3)
        DBG_ASSERT(sram_size == PIE_CSTATS_NONWHITE_SRAM_SIZE);
    else
        DBG_ASSERT(sram_size == PIE_CSTATS_SRAM_SIZE);
    return statistics_memories[idx];
}

void set_statistics_field(std::uint32_t address, register_field field)
{
    // A value that is too wide would spill into a neighbouring field. A strip height of 64 needs
    // seven bits and halts here.
    DBG_ASSERT_VALUE(field.fits(), field.value);
    register_set(address, {field});
}

}  // namespace

// --- colour shift

void piecs_reset()
{
    piecs_set_bypass(true);
    // 0x83 sets bits 0, 1 and 7: the strip_rows field then holds 8, and the mode in bit 1 is on
    // until piecs_setup() turns it off.
    bus_write32(CCSCR, ccscr_reset);
    bus_write32(CCSMMR, ccsmmr_reset);
    bus_write32(CCSMWR, 0);
    bus_write32(CCSLSSR, 0);
}

void piecs_setup(std::uint32_t rows, const piecs_settings &settings)
{
    const auto &mmode = settings.mmode;
    const auto &mult = settings.mult;
    DBG_ASSERT_TEXT_VALUE("round_mode < 3", settings.round_mode < 3, settings.round_mode);
    // Despite the text, the limit is piecs_no_row, which is itself a valid mode.
    for (std::uint32_t mode : mmode)
        DBG_ASSERT_TEXT_VALUE("mmode[i] < 3", mode <= piecs_no_row, mode);
    // The bypass isn't among these fields; piecs_set_bypass() controls it.
    register_set(CCSCR, {strip_rows(rows), unknown_mode_off, rounding(settings.round_mode)});
    // Four bits per colour: modes 1, 1, 1 give 0x111, which is also the reset value.
    bus_write32(CCSMMR, mmode[0] | mmode[1] << 4 | mmode[2] << 8);
    // Eight bits per colour, without a check here, so each multiplier must stay below 256 or it
    // reaches into the next colour's bits.
    bus_write32(CCSMWR, mult[0] | mult[1] << 8 | mult[2] << 16);
}

void piecs_set_bypass(bool on)
{
    register_set_bit(CCSCR, pie_bypass_bit, on);
}

void piecs_dump()
{
    dbg_printf("CCSCR=%#lx CCSMMR=%#lx CCSMWR=%#lx CCSLSSR=%#lx CCSLSR=%#lx CCSRSR=%#lx\n",
               bus_read32(CCSCR), bus_read32(CCSMMR), bus_read32(CCSMWR), bus_read32(CCSLSSR),
               bus_read32(CCSLSR), bus_read32(CCSRSR));
}

// --- colour statistics

void pie_cstats_reset()
{
    // Switched off first, so that the counting doesn't go on in memories that are being cleared.
    pie_cstats_enable(false);
    bus_write32(CSTATS_CFG, cstats_cfg_reset);
    // From CSTATS_LM through CSTATS_CFGB, both included: 0x24 / 4 + 1 = 10 words. CSTATS_CFG lies
    // before this range and gets its own value above.
    pie_fill(CSTATS_LM, (CSTATS_CFGB - CSTATS_LM) / 4 + 1);
    for (const statistics_memory &memory : statistics_memories)
        pie_fill(memory.address, static_cast<std::uint32_t>(memory.words));
}

void pie_cstats_enable(bool on)
{
    bus_write_bits(CSTATS_CFG, cstats_enable_bits, on ? cstats_enable_bits : 0);
}

void pie_cstats_get_sram(int idx, std::uint32_t *words, int sram_size)
{
    // `words` must have room for sram_size words; the check covers only the number, not the
    // caller's array.
    const statistics_memory &memory = memory_of(__func__, idx, sram_size);
    for (std::uint32_t i = 0; i < static_cast<std::uint32_t>(sram_size); ++i)
        words[i] = bus_read32(memory.address + 4 * i);
}

void pie_cstats_set_sram(int idx, const std::uint32_t *words, int sram_size)
{
    const statistics_memory &memory = memory_of(__func__, idx, sram_size);
    for (std::uint32_t i = 0; i < static_cast<std::uint32_t>(sram_size); ++i)
        bus_write32(memory.address + 4 * i, words[i]);
}

void pie_cstats_set_margins(std::uint32_t left, std::uint32_t right)
{
    // Both margins are checked before either is written, so a bad right margin doesn't leave a new
    // left one behind.
    DBG_ASSERT_TEXT("(left & ~CSTATS_LM_LM_MASK) == 0", row_pixels(left).fits());
    DBG_ASSERT_TEXT("(right & ~CSTATS_RM_RM_MASK) == 0", row_pixels(right).fits());
    register_set(CSTATS_LM, {row_pixels(left)});
    register_set(CSTATS_RM, {row_pixels(right)});
}

void pie_cstats_set_strip_height(std::uint32_t pixels)
{
    set_statistics_field(CSTATS_CFG, strip_height(pixels));
}

void pie_cstats_set_strip_width(std::uint32_t pixels)
{
    set_statistics_field(CSTATS_STW, row_pixels(pixels));
}

void pie_cstats_set_black_threshold(std::uint32_t level)
{
    // The three thresholds share CSTATS_TR2, with eight bits each, so the highest level is 255.
    set_statistics_field(CSTATS_TR2, black_threshold(level));
}

void pie_cstats_set_white_threshold(std::uint32_t level)
{
    set_statistics_field(CSTATS_TR2, white_threshold(level));
}

void pie_cstats_set_rgb_threshold(std::uint32_t level)
{
    set_statistics_field(CSTATS_TR2, rgb_threshold(level));
}

void pie_cstats_set_cmode(int cmode)
{
    // Mono is accepted as well, though the text names only colour. Any other mode halts.
    DBG_ASSERT_TEXT("cmode==SCAN_CMODE_COLOR",
                    cmode == SCAN_CMODE_COLOR || cmode == SCAN_CMODE_MONO);
    register_set_bit(CSTATS_CFG, cstats_mono_bit, cmode == SCAN_CMODE_MONO);
}

void pie_cstats_dump()
{
    // Counts in words from CSTATS_CFG: number 4 is 0xF96F8010, CSTATS_STW, and number 10 is
    // CSTATS_CFGB.
    auto reg = [](std::uint32_t number) { return bus_read32(CSTATS_CFG + 4 * number); };
    dbg_printf(" CFG=0x%08lx   LM=0x%08lx  RM=0x%08lx\n", reg(0), reg(1), reg(2));
    dbg_printf("  SW=0x%08lx  STW=0x%08lx TR1=0x%08lx  TR2=0x%08lx\n", reg(3), reg(4), reg(5),
               reg(6));
    dbg_printf("SBLK=0x%08lx SGRY=0x%08lx  SC=0x%08lx CFGB=0x%08lx\n", reg(7), reg(8), reg(9),
               reg(10));
    dbg_printf("REV0=0x%08lx REV1=0x%08lx\n", bus_read32(CSTATS_REV0), bus_read32(CSTATS_REV0 + 4));
    // One buffer serves all four memories, so PIE_CSTATS_NONWHITE_SRAM_SIZE mustn't exceed
    // PIE_CSTATS_SRAM_SIZE.
    std::uint32_t words[PIE_CSTATS_SRAM_SIZE];
    for (int i = 0; i < 4; ++i) {
        dbg_printf("%s RAM%d\n", __func__, i);
        pie_cstats_get_sram(i, words, statistics_memories[i].words);
        pie_dump_words(words, statistics_memories[i].words);
    }
}
