// mip_config.h: the tables of the print pipeline's scaling stage, and how a paper chooses among
// them.
#pragma once

#include <cstdint>
#include <span>

constexpr unsigned mip_table_words = 5120;

// As the hardware takes them. What their bits mean isn't known.
struct mip_tables_t {
    std::uint32_t tie[mip_table_words];
    std::uint32_t patterns[2][mip_table_words];
    std::uint8_t small[4][16];
};
// The driver patches them for the paper.
mip_tables_t &mip_cfg_tables();
// Fills the tables with the chip's values, and calls mip_cfg_cmd_init().
void mip_cfg_init();
// Registers the command "tecm draft", which switches mip_draft_mode(), unless it is there already.
void mip_cfg_cmd_init();

// Whether PCLm is forced to print as a draft. Nothing asks, since there is no PCLm parser.
bool mip_draft_mode();

enum mip_media_class_t : std::uint8_t {
    mip_plain,
    mip_transparency,
    mip_recycled,
    mip_envelope,
    mip_card,
};

// What a kind of paper changes in the tie table, the block's large lookup table. Where the values
// go: common/devices/pipr/mip_settings.cpp.
struct mip_tecm_t {
    std::uint8_t values[12];
};
struct mip_tecm_entry_t {
    const char *paper_name;
    mip_media_class_t media_class;
    const mip_tecm_t *config;
};
// The class of a media_type_t; mip_plain for an unknown one.
mip_media_class_t mip_media_class(unsigned media_type);
// The `config` of the entry for that class. Null: there is none.
const mip_tecm_t *mip_select_config(std::span<const mip_tecm_entry_t> entries,
                                    mip_media_class_t media_class);
