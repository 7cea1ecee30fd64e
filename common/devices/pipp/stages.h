// stages.h: the colour pipeline's stages, in the order in which pixels pass them.
//
// Fields that are named after bits go there as they are: what they mean isn't known. Functions with
// a result return 0.
#pragma once

#include <cstdint>

#include "common/devices/registers/pad_margins.h"

struct color_reg_enhance_cfg_t;

// --- the pads ("pogo"), which can add a margin to the rows: the contone pad to those of input
// channel 0, the object-type pad to those of channel 1

struct contone_pogo_cfg_t {
    bool pad_b9, pad_b8;
    std::uint32_t pad_mode;  // bits 0 to 2, whose meaning isn't known
    bool pad_b3;
};
void contone_pogo_set_config(const contone_pogo_cfg_t *cfg);
int contone_pogo_set_pad(pad_margin_t left, pad_margin_t right);
void contone_pogo_dump();
void contone_pogo_init();

struct object_type_pogo_cfg_t {
    std::uint8_t ot_mode;  // bits 0 to 2, whose meaning isn't known
    bool ot_b7;
};
void object_type_pogo_set_config(const object_type_pogo_cfg_t *cfg);
int object_type_pogo_set_pad(pad_margin_t left, pad_margin_t right);
void object_type_pad_pogo_init();

// --- colour replacement

struct color_replace_cfg_t {
    bool cr_b9, cr_b8, cr_b0;
};
void color_replace_set_cfg(const color_replace_cfg_t *cfg);
void color_replace_dump();
void color_replace_init();

// --- colour conversion

enum sc_csc_interpolation : std::uint8_t {
    sc_csc_trilinear = 1,
    sc_csc_radial,
    sc_csc_tetrahedral
};

// The block's cache table is not used.
struct sc_csc_cfg_t {
    bool bypass;
    sc_csc_interpolation interpolation;
    bool wme;                       // white mode: what reaches all three limits is white
    std::uint16_t white_limits[3];  // red, green, blue
};
// Leaves the block as it is while there is no colour table.
void sc_csc_set_config(const sc_csc_cfg_t *cfg);
// For the configurations that follow: 17 * 17 * 17 entries, with blue as the fastest index. Each
// has cyan, magenta, yellow and black, from the highest byte down. The table must stay.
void sc_csc_set_color_table(const std::uint32_t *table);
// `address` has the bank in bits 10 to 12, and the word below.
void sc_csc_read_lut(std::uint32_t address, std::uint32_t count, std::uint32_t *words);
void sc_csc_dump();
void sc_csc_dump_lut();
void sc_csc_init();

// --- text merge

struct text_merge_cfg_t {
    bool tm_b10;
    std::uint8_t tm_select;  // 1 or 2; what they select isn't known
    bool tm_b0;
};
void text_merge_set_cfg(const text_merge_cfg_t *cfg);
void text_merge_dump();
void text_merge_init();

// --- colour registration enhancement. Its settings are in config/color_reg_enhance_config.h.

int color_reg_enhance_set_cfg(const color_reg_enhance_cfg_t *cfg);
void color_reg_enhance_dump();
void color_reg_enhance_init();

// --- the plane splitter

enum depogo_mode_t : std::uint8_t {
    depogo_mono = 0,         // one plane, to the output channel of that colour
    depogo_packed = 2,       // whole pixels, to output channel 0
    depogo_four_planes = 4,  // each plane to its output channel
};

struct depogo_cfg_t {
    std::uint8_t mono_channel;  // the plane, from 0 for cyan to 3 for black. For depogo_mono
    depogo_mode_t depogo_mode;
};
void depogo_set_cfg(const depogo_cfg_t *cfg);
void depogo_set_mono_channel(std::uint8_t channel);
void depogo_dump();
void depogo_init();
