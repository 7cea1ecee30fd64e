// pipp.h: the colour print pipeline, which turns packed pixels into planes of toner.
//
//     pipp_idma_open(), pipp_odma_open();      // pipp_dma.h
//     sc_csc_set_color_table(table);           // stages.h
//     color_pipe_set_config(cfg);
//     ...                                      // one transfer; then the channels are closed
//
// It has no lock: there is only one user at a time.
#pragma once

#include <cstdint>

struct color_reg_enhance_cfg_t;
struct color_replace_cfg_t;
struct contone_pogo_cfg_t;
struct depogo_cfg_t;
struct pipp_idma_cfg_t;
struct sc_csc_cfg_t;
struct text_merge_cfg_t;

struct color_pipe_cfg_t {
    std::uint32_t cfg_mode;  // its index in the array
    const contone_pogo_cfg_t *contone_pad_cfg;
    const depogo_cfg_t *depogo_cfg;
    const color_replace_cfg_t *color_replace_cfg;
    const text_merge_cfg_t *text_merge_cfg;
    const sc_csc_cfg_t *sc_csc_cfg;
    const color_reg_enhance_cfg_t *cre_cfg;
    const pipp_idma_cfg_t *idma_cfg_a;
    const pipp_idma_cfg_t *idma_cfg_b;
};
// The table in pipp.cpp shows in what they differ.
extern const color_pipe_cfg_t color_pipe_cfg_array[11];

// Programs all stages. `cfg` is an entry of the array. No transfer may be running. Returns 0.
int color_pipe_set_config(const color_pipe_cfg_t *cfg);

// Needs the shell and the power manager's objects.
void pipp_init();
