// pie_color.h: PIE's colour shift and its colour statistics.
//
// The sensor sees red, green and blue one after the other while the paper moves, so they lie up to
// two thirds of a row apart. The colour shift mixes neighbouring rows to bring them together.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"

// The row that is mixed into each row of a colour.
enum piecs_mmode : std::uint32_t { piecs_next_row, piecs_previous_row, piecs_no_row };

struct piecs_settings {
    std::uint32_t round_mode;          // 0 to 2. Nobody knows how they differ
    scan_triple<std::uint32_t> mmode;  // each is a piecs_mmode
    scan_triple<std::uint32_t> mult;   // so many 32nds of that row
};
// Back into bypass.
void piecs_reset();
// `rows` of each strip enter the stage. A bypass stays on.
void piecs_setup(std::uint32_t rows, const piecs_settings &settings);
void piecs_set_bypass(bool on);
void piecs_dump();

// --- statistics: no scan uses them

constexpr int PIE_CSTATS_SRAM_SIZE = 128;          // words in memories 0 to 2
constexpr int PIE_CSTATS_NONWHITE_SRAM_SIZE = 32;  // words in memory 3

void pie_cstats_reset();
void pie_cstats_enable(bool on);
// Copy a whole memory: `idx` is its number, and `sram_size` its words.
void pie_cstats_get_sram(int idx, std::uint32_t *words, int sram_size);
void pie_cstats_set_sram(int idx, const std::uint32_t *words, int sram_size);
// The part of a row that counts, in pixels.
void pie_cstats_set_margins(std::uint32_t left, std::uint32_t right);
void pie_cstats_set_strip_height(std::uint32_t pixels);
void pie_cstats_set_strip_width(std::uint32_t pixels);
// 0 to 255.
void pie_cstats_set_rgb_threshold(std::uint32_t level);
void pie_cstats_set_white_threshold(std::uint32_t level);
void pie_cstats_set_black_threshold(std::uint32_t level);
void pie_cstats_set_cmode(int cmode);  // a scan_cmode
void pie_cstats_dump();
