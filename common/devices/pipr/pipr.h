// pipr.h: the raster print pipeline, which scales and halftones one plane, a strip at a time.
//
//     pipr_open(&handle);                      // waits for the previous user
//     pipr_pipe_set_config(handle, cfg);
//     pipr_restore_state(...);
//     ...                                      // one transfer: pipr_idma.h and raster_odma.h
//     pipr_save_state(...);
//     pipr_close(handle);
//
// The stages are in stages.h and mip.h. Only the thread that has the pipeline open may use them.
// Functions return 0 where nothing else is said.
#pragma once

#include <cstdint>

struct accum_cfg_t;
struct contone_pad_cfg_t;
struct edger_cfg_t;
struct fhs_cfg_t;
struct mip_cfg_t;
struct mip_handle_t;
struct pipr_handle_t;
struct pipr_idma_cfg_t;
struct raster_odma_cfg_t;
struct text_pad_cfg_t;
struct th_halftone_cfg_t;
struct ued_cfg_t;
struct yipi_cfg_t;

// The stages keep their state between strips in one slot for each plane.
constexpr unsigned pipr_slots = 4;

// How pixels become dots.
enum pipr_pipe_kind : std::uint8_t {
    pipr_kind_diffusion = 0,  // error diffusion
    pipr_kind_threshold = 1,
    pipr_kind_wide_threshold = 2,  // without the MIP
    pipr_kind_mip = 4,             // the MIP alone
};

constexpr bool pipr_uses_threshold(pipr_pipe_kind kind)
{
    return kind == pipr_kind_threshold || kind == pipr_kind_wide_threshold;
}

// Which stage the MIP gets its dots from.
enum pipr_mip_input : std::uint8_t {
    mip_input_diffusion,
    mip_input_threshold,
    mip_input_text_pad,
    mip_input_none,
};

// What a configuration is fed with.
enum pipr_idma_selector : std::uint32_t {
    IDMA_CONTONE = 1,      // pixels, through input channel 0
    IDMA_OBJECT_TYPE = 2,  // dots, through input channel 1
};

constexpr std::uint32_t pipr_input_channel(pipr_idma_selector idma)
{
    return idma == IDMA_OBJECT_TYPE ? 1 : 0;
}

// Fields of the pipeline's own configuration register.
struct pipr_mip_cfg_t {
    pipr_pipe_kind kind;
    pipr_mip_input mip_input;
    std::uint8_t bits8_15 = 0xF8;  // what these bits and bit 1 mean isn't known
    bool bit1 = true;
};

struct pipr_cfg_t : pipr_mip_cfg_t {
    bool error_diffusion;     // for the hardware: the driver goes by the kind
    pipr_idma_selector idma;  // for the user: not in the register
};

// One configuration of the whole pipeline.
struct pipr_pipe_cfg_t {
    std::uint32_t cfg_mode;  // the entry's index; three entries have another's
    const pipr_cfg_t *top;
    const pipr_idma_cfg_t *idma[2];  // by input channel
    const fhs_cfg_t *fhs;
    const contone_pad_cfg_t *contone_pad;
    const text_pad_cfg_t *text_pad;
    const edger_cfg_t *edger;
    const raster_odma_cfg_t *odma;
    const th_halftone_cfg_t *threshold;  // may be null: the halftone then stays as it is
    const ued_cfg_t *ued;                // null with a threshold halftone
    mip_cfg_t *mip;                      // the user applies it, with its MIP handle
    const yipi_cfg_t *yipi;
    const accum_cfg_t *accum;
};
extern const pipr_pipe_cfg_t pipr_pipe_cfg_array[32];

// A configuration for dots that pass only the MIP.
struct pipr_mip_pipe_cfg_t {
    std::uint32_t mode;  // the entry's index
    const pipr_mip_cfg_t *top;
    const pipr_idma_cfg_t *idma;
    const text_pad_cfg_t *text_pad;
    mip_cfg_t *mip;
    const raster_odma_cfg_t *odma;
    const edger_cfg_t *edger;
    const yipi_cfg_t *yipi;
};
// The entries' places, by the MIP settings that they use (see mip.h).
enum pipr_mip_pipe : std::uint8_t {
    mip_pipe_bypass,
    mip_pipe_m5,
    mip_pipe_m2,
    mip_pipe_m6,
    mip_pipe_m4,
};
extern const pipr_mip_pipe_cfg_t pipr_mip_pipe_cfg_array[5];

// Returns -1 when the calling thread has the pipeline already.
int pipr_open(pipr_handle_t **handle);
// Undoes what the user has changed in single stages: applies the last configuration of
// pipr_pipe_set_config() again. Returns -1 for a null handle.
int pipr_close(pipr_handle_t *handle);

// `cfg` is an entry of the array. The first of these leaves the MIP to the user, the second also
// sets that up.
int pipr_pipe_set_config(pipr_handle_t *handle, const pipr_pipe_cfg_t *cfg);
int pipr_mip_pipe_set_config(const pipr_mip_pipe_cfg_t *cfg, mip_handle_t *mip);

// Enclose every strip of a plane. The stages keep their state in `slot`, but the MIP in its handle.
// `mip_slot` is the plane's color, which chooses the MIP's toner table and the accumulator's total.
// `kind` is that of the configuration in use, and decides which stages are saved. Every restore
// must be followed by a save: the MIP is locked between them.
void pipr_restore_state(std::uint8_t slot, std::uint8_t mip_slot, pipr_pipe_kind kind,
                        mip_handle_t *mip);
void pipr_save_state(std::uint8_t slot, std::uint8_t mip_slot, pipr_pipe_kind kind,
                     mip_handle_t *mip);

// Write the pipeline's own configuration register.
int pipr_set_config(const pipr_cfg_t *cfg);
int pipr_set_mip_config(const pipr_mip_cfg_t *cfg);
// Sets the register's reset bit for a moment. pipr_open() does that, too.
void pipr_reset();

// Needs the shell and the power manager's objects.
void pipr_init();
