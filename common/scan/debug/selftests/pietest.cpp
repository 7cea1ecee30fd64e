/*
 * Writes patterns into the registers and tables of the PIE block, reads them back and asserts when
 * a word differs. expect() compares what is read over the bus, while the statistics memories are
 * read through the driver. pie_run_tests() covers the reset values and these memories; the tests
 * of the three kinds of tables are entry points of their own. A table has to be opened for CPU
 * access before it is read, and is closed again afterwards. Each entry point ends with a reset of
 * the block, so that its patterns don't stay behind.
 */
#include "common/scan/debug/selftests/pietest.h"

#include <algorithm>
#include <span>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/scan/enhancement/pie_color.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/quality/tables.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t all_ones = 0xFFFFFFFF;
constexpr int csc_colors = 3;

// Reads the word once, so that the log and the assertion judge the same value. The log line
// carries what was found and what was wanted; the assertion gets the address alone.
void expect(std::uint32_t address, std::uint32_t value, const char *text)
{
    std::uint32_t word = bus_read32(address);
    if (word != value)
        scanlog_print1("%#x holds %#x, not %#x\n", address, word, value);
    DBG_ASSERT_TEXT_VALUE(text, word == value, address);
}

// Holds only directly after pie_reset(), before anything has programmed the block. The three CSC
// control registers share the reset value PIE_CSC_CCR_R, though their texts name one each.
void expect_reset_values()
{
    constexpr struct {
        std::uint32_t address, value;
        const char *text;
    } registers[] = {
        {PIE_BDE_CFG, PIE_BDE_CFG_R, "*PIE_BDE_CFG==PIE_BDE_CFG_R"},
        {PIE_CSC_RGB_CCR, PIE_CSC_CCR_R, "*PIE_CSC_RGB_CCR==PIE_CSC_RGB_CCR_R"},
        {PIE_CSC_ESR_CCR, PIE_CSC_CCR_R, "*PIE_CSC_ESR_CCR==PIE_CSC_ESR_CCR_R"},
        {PIE_CSC_YCC_CCR, PIE_CSC_CCR_R, "*PIE_CSC_YCC_CCR==PIE_CSC_YCC_CCR_R"},
        {PIE_TCNS_CR, PIE_TCNS_CR_R, "*PIE_TCNS_CR==PIE_TCNS_CR_R"},
        {PIE_ALIGN_PACR, PIE_ALIGN_PACR_R, "*PIE_ALIGN_PACR==PIE_ALIGN_PACR_R"},
        {PIE_FILTER_SCR2, PIE_FILTER_SCR2_R, "*PIE_FILTER_SCR2==PIE_FILTER_SCR2_R"},
        {PIE_SCALE_CFG, PIE_SCALE_CFG_R, "*PIE_SCALE_CFG==PIE_SCALE_CFG_R"},
    };
    for (auto [address, value, text] : registers)
        expect(address, value, text);
}

// Each memory keeps the low bits of a word.
void pie_cstats_test_memory()
{
    // The index of a row is the number of the memory that the driver gets. All ones come back as
    // 24 bits from the first three and as 12 bits from the last.
    constexpr struct {
        int words;
        std::uint32_t kept;
        const char *text;
    } memories[] = {
        {PIE_CSTATS_SRAM_SIZE, 0x00FFFFFF, "*ptr32==0x00ffffff"},
        {PIE_CSTATS_SRAM_SIZE, 0x00FFFFFF, "*ptr32==0x00ffffff"},
        {PIE_CSTATS_SRAM_SIZE, 0x00FFFFFF, "*ptr32==0x00ffffff"},
        {PIE_CSTATS_NONWHITE_SRAM_SIZE, 0x00000FFF, "*ptr32==0x00000fff"},
    };
    scanlog_print2("%s\n", __func__);
    pie_cstats_reset();
    // Serves all four memories, so PIE_CSTATS_NONWHITE_SRAM_SIZE must not exceed
    // PIE_CSTATS_SRAM_SIZE.
    std::uint32_t buffer[PIE_CSTATS_SRAM_SIZE];
    std::ranges::fill(buffer, all_ones);
    for (int i = 0; i < 4; ++i)
        pie_cstats_set_sram(i, buffer, memories[i].words);
    pie_cstats_dump();
    for (int i = 0; i < 4; ++i) {
        auto [words, kept, text] = memories[i];
        // Without this, the words of the memory before would still be here, and could pass for
        // data that the driver didn't deliver.
        std::ranges::fill(buffer, 0);
        pie_cstats_get_sram(i, buffer, words);
        for (std::uint32_t word : std::span{buffer}.first(static_cast<std::size_t>(words)))
            DBG_ASSERT_TEXT_VALUE(text, word == kept, word);
    }
    pie_cstats_reset();
}

// Each word is read back right after its own write. Zeros come before ones, so that every kept bit
// is seen both cleared and set.
void test_csc_matrices()
{
    constexpr struct {
        std::uint32_t address, kept;
    } matrices[] = {
        {PIE_CSC_RGB_MATRIX, 0xFFFF}, {PIE_CSC_ESR_MATRIX, 0x3FFF}, {PIE_CSC_YCC_MATRIX, 0x3FFF}};
    for (std::uint32_t written : {0u, all_ones}) {
        for (auto [address, kept] : matrices) {
            // The words lie 4 bytes apart, and the end is exclusive.
            for (std::uint32_t word = address; word < address + 4 * pie_matrix_words; word += 4) {
                bus_write32(word, written);
                expect(word, written & kept, "*ptr32==value");
            }
        }
    }
}

}  // namespace

SCANERR pie_run_tests()
{
    scanlog_print2("%s\n", __func__);
    // The reset values can be checked only if nothing that an earlier scan has programmed is left.
    pie_reset();
    expect_reset_values();
    pie_cstats_test_memory();
    pie_reset();
    scanlog_print1("%s done!\n", __func__);
    return SCANERR_NONE;
}

void pie_bde_test_memory()
{
    // An entry keeps 14 bits of what is written: all ones read back as 0x3FFF, and 0x71717171 as
    // 0x3171.
    constexpr std::uint32_t entry_bits = 0x3FFF;
    constexpr struct {
        int mode;
        std::uint32_t written;
    } runs[] = {{2, all_ones}, {1, 0x71717171}};
    scanlog_print2("%s\n", __func__);
    for (auto [mode, written] : runs) {
        std::vector<std::uint32_t> table(pie_bde_lut_words, written);
        pie_bde_set_lut(mode, table.data());
        // The driver fills the table, but expect() reads it directly over the bus, which is what
        // this access is for.
        pie_bde_set_cpu_access(true);
        for (std::uint32_t i = 0; i < pie_bde_lut_words; ++i)
            expect(PIE_BDE_LUT + 4 * i, written & entry_bits,
                   "PIE_BDE_LUT[i]==PIE_BDE_LUT_ENTRY(value)");
        pie_bde_set_cpu_access(false);
        pie_reset();
    }
    scanlog_print2("%s done\n", __func__);
}

void pie_csc_test_memory()
{
    constexpr const char *overflows[] = {"*PIE_CSC_RED_OVERFLOW==lut[i]",
                                         "*PIE_CSC_GREEN_OVERFLOW==lut[i]",
                                         "*PIE_CSC_BLUE_OVERFLOW==lut[i]"};
    scanlog_print2("%s CSC has multiple LUTs\n", __func__);
    pie_reset();
    test_csc_matrices();

    std::vector<std::uint32_t> lut(PIE_CSC_RGB_LUT_SIZE);
    // A ramp from 0 to 1023 that then starts again, so neighbours differ and an entry in the wrong
    // place shows up. Entry 1023 holds 1023, entry 1024 would hold 0.
    for (std::uint32_t i = 0; i < lut.size(); ++i)
        lut[i] = i & 0x3FF;
    for (int color = 0; color < csc_colors; ++color)
        pie_csc_set_lut(lut.data(), color);
    pie_csc_dump();
    pie_csc_set_cpu_access(true);
    // The last entry of a colour isn't read from its table but from an overflow register, hence
    // the loop to size - 1. These registers follow each other 4 bytes apart: colour 2 has its own
    // at PIE_CSC_RED_OVERFLOW + 8.
    for (std::uint32_t color = 0; color < csc_colors; ++color) {
        for (std::uint32_t i = 0; i + 1 < lut.size(); ++i)
            expect(PIE_CSC_LUTS + color * pie_csc_lut_bytes + 4 * i, lut[i], "ptr32[i]==lut[i]");
        expect(PIE_CSC_RED_OVERFLOW + 4 * color, lut.back(), overflows[color]);
    }
    pie_csc_set_cpu_access(false);
    pie_reset();
}

void pie_tcns_test_memory()
{
    scanlog_print2("%s\n", __func__);
    pie_reset();
    std::vector<std::uint32_t> lut(PIE_TCNS_LUT_SIZE);
    // Four entries in a row share a level, and each entry carries it three times, for Y, Cr and
    // Cb. Entries 0 to 3 hold level 0, entries 4 to 7 hold level 1 in all three fields.
    for (std::uint32_t i = 0; i < lut.size(); ++i) {
        std::uint32_t level = i / 4;
        lut[i] = level << tones_y_bit | level << tones_cr_bit | level << tones_cb_bit;
    }
    pie_tcns_set_lut(lut.data());
    pie_tcns_set_cpu_access(true);
    for (std::uint32_t i = 0; i < lut.size(); ++i)
        expect(PIE_TCNS_LUT + 4 * i, lut[i], "*ptr32 == lut[i]");
    pie_tcns_set_cpu_access(false);
    pie_reset();
}
