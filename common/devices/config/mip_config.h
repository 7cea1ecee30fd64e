// mip_config.h: the tables of the print pipeline's scaling stage, and how a paper chooses among
// them.
#pragma once

#include <cstdint>
#include <span>

constexpr unsigned mip_table_words = 5120;

struct mip_tables_t {
    std::uint32_t tie[mip_table_words];
    std::uint32_t patterns[2][mip_table_words];
    std::uint8_t small[4][16];
};
// The driver patches them for the paper.
mip_tables_t &mip_cfg_tables();
void mip_cfg_init();
// Registers "tecm draft".
void mip_cfg_cmd_init();

// Whether PCLm is forced to print as a draft.
bool mip_draft_mode();

struct mip_tecm_entry_t {
    const char *paper_name;
    std::uint8_t media_class;
    const void *config;  // a mip_tecm_t
};
// Returns 0 for plain paper, 1 for transparencies, 2 for recycled paper, 3 for envelopes, 4 for
// card.
std::uint8_t mip_media_class(unsigned media_type);
// Null when no entry is for that class.
const void *mip_select_config(std::span<const mip_tecm_entry_t> entries, std::uint8_t media_class);
