// mip.h: the MIP, the raster pipeline's last stage: it scales dots and counts their toner.
//
// Planes share the block strip by strip. Each has a handle, which holds the block's state between
// its strips: mip_open(), mip_select_tecm_config(), mip_set_config(); then pipr_restore_state() and
// pipr_save_state() around every strip; at last mip_get_pixel_count() and mip_close().
#pragma once

#include <cstdint>
#include <span>

#include "common/devices/config/mip_config.h"
#include "common/devices/pipr/pipr.h"

// How often each row, or pixel, comes out (0 to 3). The entries apply in turn.
struct mip_move_t {
    std::uint8_t entries[8] = {1};
    std::uint8_t last_entry = 0;  // of those in use
};

// The multiplexers' sources are known only by their numbers.
constexpr unsigned mip_mux_registers = 19;
constexpr std::uint8_t mip_no_source = 40;

// Fields that are named after bits of the configuration register go there as they are: what they
// mean isn't known.
struct mip_cfg_t {
    bool bypass = false;
    std::uint8_t window_type = 0;
    std::uint8_t window_size_a = 0;
    std::uint8_t window_size_b = 0;  // also the rows that the block holds back
    std::uint8_t bits4_5 = 0, bits6_7 = 0, bits8_9 = 0, bits12_14 = 0, bits15_17 = 0;
    std::uint8_t bits18_19 = 0, bits30_31 = 0;
    mip_move_t horizontal_move, vertical_move;
    std::uint8_t mux[mip_mux_registers][3] = {};
    // The fields of the stability register's high half and low half, which are known only by their
    // widths.
    struct {
        std::uint8_t two_bits, eight_bits, three_bits;
    } stability[2] = {};

    std::span<const mip_tecm_entry_t> tecm_table;
    const mip_tecm_t *tecm = nullptr;
    std::uint32_t *tie_lut = nullptr;  // the tie table, of mip_table_words, or none
};

// M2 and M3 make three rows of each two. M1 and M2 depend on the paper. pipr_configs.cpp says which
// pipe uses which.
extern mip_cfg_t mip_settings_bypass, mip_settings_m1, mip_settings_m2, mip_settings_m3,
    mip_settings_m4, mip_settings_m5, mip_settings_m6;

// Returns -1 when the variable holds a handle already, or memory is short.
int mip_open(mip_handle_t **handle);
// Frees the handle, if the variable holds one, and clears the variable.
void mip_close(mip_handle_t **handle);

// Unless `cfg->tecm` is null, replaces it by the record for the paper. `media_code` is a
// media_type_t. Returns 0.
int mip_select_tecm_config(mip_handle_t *handle, mip_cfg_t *cfg, std::uint16_t media_code);
// The handle uses `cfg`, which must stay, from now on. Only the handle's first call also patches
// `cfg->tie_lut` for the paper, and programs the block. Returns 0.
int mip_set_config(mip_handle_t *handle, mip_cfg_t *cfg, pipr_pipe_kind kind);

// The rows that the block holds back; on the last strip, the rows that it adds.
std::uint16_t mip_get_line_delay(const mip_handle_t *handle, bool is_last_strip);
// The toner of the plane's strips so far, as a number of full dots.
std::uint32_t mip_get_pixel_count(const mip_handle_t *handle);

// The block is locked from the restore to the save. Both do nothing without a handle. `slot`
// selects the table by which toner is counted; the save ignores it.
void mip_restore_state(mip_handle_t *handle, std::uint8_t slot);
void mip_save_state(mip_handle_t *handle, std::uint8_t slot);

// For debugging. The dump reads the block's toner count, which thereby begins anew.
void mip_setup_bypass(bool bypass);
void mip_dump_regs();

void mip_init();
