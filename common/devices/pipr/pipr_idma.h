// pipr_idma.h: the raster pipeline's two input channels: 0 for contone pixels, 1 for dots.
//
// Functions return 0, or -1 for a null or closed handle. To add a buffer to one is a programming
// error.
#pragma once

#include <cstdint>

#include "common/devices/udma/udma.h"

constexpr std::uint32_t NUM_PIPR_IDMA_CHANNELS = 2;

struct pipr_idma_handle_t;

// The caller's record of a buffer, in both directions. Adding the buffer fills it in.
struct dma_config_data_t {
    void *buffer;
    std::uint32_t size;
    std::uint16_t lines;  // this and the flags only for output
    bool soi, eoi;
};

// Runs in the driver's thread, once for each finished buffer. It may add buffers.
using pipr_idma_callback_t = void (*)(dma_config_data_t *record, pipr_idma_handle_t *handle);

struct pipr_idma_cfg_t {
    udma_cfg_t udma;
    std::uint8_t chan = 0;
    std::uint8_t icr_bits7_8 = 0;
    bool icr_bit6 = false;
    std::uint8_t bpp = 8;
};
void pipr_idma_set_config(const pipr_idma_cfg_t *cfg);

// Returns -1 when the channel is open already.
int pipr_idma_open(pipr_idma_handle_t **handle, std::uint32_t chan);
// Stops the transfer, if any.
int pipr_idma_close(pipr_idma_handle_t *handle);

int pipr_idma_register_notifcation_callback(pipr_idma_handle_t *handle,
                                            pipr_idma_callback_t callback);
int pipr_idma_set_line_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes);

// `soi` and `eoi` mark the start and the end of the image; `record` may be null. From the first
// start until the end of the image, added buffers start by themselves.
int pipr_idma_add_input_buffer(pipr_idma_handle_t *handle, void *buffer, std::uint32_t size,
                               bool soi, bool eoi, dma_config_data_t *record);
int pipr_idma_start_xfer(pipr_idma_handle_t *handle);
// Whether an image was started and hasn't ended.
int pipr_idma_query_is_dma_in_progress(pipr_idma_handle_t *handle, bool *running);
int pipr_idma_soft_reset_idma(pipr_idma_handle_t *handle);

// These only keep the values: no register is written. pipr_idma_set_config() sets up the channel.
int pipr_idma_output_width_in_bpp(pipr_idma_handle_t *handle, std::uint8_t bpp);
int pipr_idma_set_icr_field(pipr_idma_handle_t *handle, std::uint8_t value);
int pipr_idma_set_burst_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes);

void pipr_idma_dump_regs();
void pipr_idma_init();
