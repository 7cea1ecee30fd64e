// mip_settings.cpp: the MIP's configurations, and what the paper changes in them.
#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "common/devices/pipr/mip_driver.h"
#include "common/devices/registers/registers.h"

namespace {

// --- papers

constexpr mip_tecm_t two_bit_paper{.values = {1, 2, 1, 1, 2, 1, 3, 3, 3, 3, 0, 0}};
// Only the first six values matter for 4-bit dots, since four_bit_patches refers to no others.
constexpr mip_tecm_t four_bit_paper{.values = {8, 9, 5, 6, 7, 7, 15, 15, 15, 15, 0, 0}};
// Differs from the other papers in values 1, 3 and 5, each of which is 3 here. Each goes to two
// places, so recycled paper changes six fields of the tie table.
constexpr mip_tecm_t four_bit_recycled{.values = {3, 9, 3, 6, 3, 7, 15, 15, 15, 15, 0, 0}};

constexpr mip_tecm_entry_t two_bit_table[] = {
    {"plain", mip_plain, &two_bit_paper},       {"oht", mip_transparency, &two_bit_paper},
    {"recycled", mip_recycled, &two_bit_paper}, {"envelope", mip_envelope, &two_bit_paper},
    {"cardstock", mip_card, &two_bit_paper},
};
constexpr mip_tecm_entry_t four_bit_table[] = {
    {"plain", mip_plain, &four_bit_paper},          {"oht", mip_transparency, &four_bit_paper},
    {"recycled", mip_recycled, &four_bit_recycled}, {"envelope", mip_envelope, &four_bit_paper},
    {"cardstock", mip_card, &four_bit_paper},
};

// Where a value of a paper's record, counted from 1, goes in the tie table.
struct tecm_patch {
    // An index into the table's 32-bit words, not its entries. An entry has two words, so word 131
    // is the second word of entry 65.
    std::uint16_t word;
    std::uint8_t first_bit, value;
};
// Uses each of the twelve values once, in a field of 2 bits. Several patches share a word, such as
// 131 at bits 30 and 24.
constexpr tecm_patch two_bit_patches[] = {
    {131, 30, 1}, {188, 6, 2},  {131, 24, 3}, {188, 0, 4},   {143, 30, 5}, {188, 30, 6},
    {255, 6, 7},  {207, 30, 8}, {252, 6, 9},  {195, 30, 10}, {252, 0, 11}, {195, 24, 12},
};
// Uses each of the values 1 to 6 twice, in fields of 4 bits. The highest word is 1523, so the
// table has to be longer than that.
constexpr tecm_patch four_bit_patches[] = {
    {1277, 28, 5}, {1279, 28, 5}, {1521, 28, 6}, {1523, 28, 6}, {1084, 12, 1}, {1087, 28, 1},
    {1473, 28, 2}, {1219, 28, 2}, {1084, 0, 3},  {1086, 0, 3},  {1473, 16, 4}, {1474, 0, 4},
};

// Needs both `cfg.tecm` and `cfg.tie_lut`. It changes the table in memory only; mip_load_lut() has
// to bring it to the block afterwards.
void apply_patches(const mip_cfg_t &cfg, std::span<const tecm_patch> patches, unsigned width)
{
    for (const tecm_patch &patch : patches) {
        register_field field{patch.first_bit, width, cfg.tecm->values[patch.value - 1]};
        std::uint32_t &word = cfg.tie_lut[patch.word];
        // Clears the field before setting it, so that a table can be patched again for another
        // paper. With two_bit_paper, patch {131, 30, 1} takes values[0] = 1 and turns bits 30 and
        // 31 of word 131 into 01.
        word = (word & ~field.mask()) | field.bits();
    }
}

// --- configurations

// The three sources of a multiplexer register. The registers are numbered from 1.
struct mux_row {
    // From 1 to mip_mux_registers; settings() subtracts 1 to index the array.
    unsigned number;
    std::uint8_t sources[3];
};
constexpr std::uint8_t none = mip_no_source;
constexpr std::uint8_t stable = 124;  // a window's stability, in the hardware's own measure

enum window { two_rows, three_rows };

// Builds a configuration at compile time from what differs between them. Multiplexer registers
// that `rows` doesn't list get mip_no_source for all three sources. The tie table is left null, as
// the board's tables are only known at run time.
constexpr mip_cfg_t settings(window size, std::uint8_t high_stability, std::uint8_t low_stability,
                             std::initializer_list<mux_row> rows,
                             std::span<const mip_tecm_entry_t> papers = {},
                             const mip_tecm_t *paper = nullptr)
{
    mip_cfg_t cfg{.window_size_a = 2,
                  .window_size_b = 2,
                  .bits4_5 = 1,
                  .bits8_9 = 1,
                  .bits18_19 = 1,
                  .bits30_31 = 1,
                  .stability = {{1, high_stability, 2}, {1, low_stability, 2}},
                  .tecm_table = papers,
                  .tecm = paper};
    if (size == three_rows) {
        cfg.window_type = 2;
        cfg.window_size_a = cfg.window_size_b = 3;
        cfg.bits8_9 = 2;
        // Two entries apply in turn: the first row comes out once, the second twice, which makes
        // three rows of two. mip_apply_tecm() also recognizes these configurations by last_entry.
        cfg.vertical_move = {.entries = {1, 2}, .last_entry = 1};
    }
    // Has to come before the rows are copied. Otherwise the unlisted registers would stay at 0,
    // which is a source's number in some rows.
    for (auto &sources : cfg.mux)
        std::ranges::fill(sources, none);
    for (const mux_row &row : rows)
        std::ranges::copy(row.sources, cfg.mux[row.number - 1]);
    return cfg;
}

// clang-format off
constexpr std::initializer_list<mux_row> smoothing_mux = {
    {2, {17, 17, 17}},   {3, {18, 18, 18}},    {4, {30, 4, 23}},       {5, {31, 5, 24}},
    {6, {61, 1, 21}},    {7, {none, 2, 22}},   {8, {none, 30, 13}},    {9, {none, 31, 14}},
    {10, {none, 34, 9}}, {11, {none, 35, 10}}, {12, {none, none, 39}}, {13, {none, 39, 39}},
};

// The board's small tables, followed by zeros.
std::uint32_t short_tie_lut[mip_table_words];

}  // namespace

// Not built by settings(), so its multiplexer sources are 0 and not mip_no_source. The moves are 0
// throughout, in place of the default first entry of 1.
constinit mip_cfg_t mip_settings_bypass{.bypass = true, .horizontal_move = {{0}},
                                        .vertical_move = {{0}}};

// The paper given here is a default. Because it isn't null, mip_select_tecm_config() replaces it
// by the record for the paper in use.
constinit mip_cfg_t mip_settings_m1 =
    settings(two_rows, stable, stable, smoothing_mux, two_bit_table, &two_bit_paper);

constinit mip_cfg_t mip_settings_m2 = settings(three_rows, 0, stable, {
    {3, {17, 17, 17}},      {4, {18, 18, 18}},   {5, {30, 30, 23}},    {6, {31, 31, 24}},
    {7, {61, 61, 61}},      {8, {none, 1, 21}},  {9, {none, 2, 22}},   {10, {none, 4, 13}},
    {11, {none, 5, 14}},    {12, {none, 34, 9}}, {13, {none, 35, 10}}, {14, {none, 37, 0}},
    {15, {none, none, 39}}, {16, {none, 39, 39}},
}, four_bit_table, &four_bit_paper);

// Has no paper record, so mip_set_config() leaves its tie table unpatched.
constinit mip_cfg_t mip_settings_m3 = settings(three_rows, 0, 0, {
    {3, {17, none, none}}, {4, {18, none, none}}, {5, {30, none, none}}, {6, {31, none, none}},
    {7, {61, none, none}}, {8, {44, none, none}}, {9, {48, none, none}}, {14, {none, none, 0}},
});

constinit mip_cfg_t mip_settings_m4 = settings(two_rows, 0, 0, {
    {2, {17, none, none}}, {3, {18, none, none}}, {6, {44, none, none}}, {7, {48, none, none}},
});

// Like M1 but without papers. Both use the same tie table, so what M1 patches there for its paper
// applies to M5 too.
constinit mip_cfg_t mip_settings_m5 = settings(two_rows, stable, stable, smoothing_mux);

// Differs from M4 only in the first source of register 6: 45 in place of 44.
constinit mip_cfg_t mip_settings_m6 = settings(two_rows, 0, 0, {
    {2, {17, none, none}}, {3, {18, none, none}}, {6, {45, none, none}}, {7, {48, none, none}},
});
// clang-format on

void mip_settings_init()
{
    // Until this has run, the tie tables are null and mip_apply_config() would load none. The
    // bypass configuration keeps its null.
    mip_tables_t &tables = mip_cfg_tables();
    std::memcpy(short_tie_lut, tables.small, sizeof tables.small);
    mip_settings_m1.tie_lut = mip_settings_m5.tie_lut = tables.tie;
    mip_settings_m2.tie_lut = tables.patterns[0];
    mip_settings_m3.tie_lut = tables.patterns[1];
    mip_settings_m4.tie_lut = mip_settings_m6.tie_lut = short_tie_lut;
}

// Configurations that scale rows make dots of 4 bits, the others of 2.
void mip_apply_tecm(const mip_cfg_t &cfg)
{
    // Of the configurations with papers, M2 scales rows and M1 doesn't. The same patch list must
    // not serve both, because the words and field widths differ.
    const bool scales_rows = cfg.vertical_move.last_entry == 1;
    if (scales_rows)
        apply_patches(cfg, four_bit_patches, 4);
    else
        apply_patches(cfg, two_bit_patches, 2);
}
