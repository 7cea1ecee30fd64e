// pipr_idma.h: the raster pipeline's two input channels: 0 for contone pixels, 1 for dots.
//
// Functions return 0, or -1 for a null or closed handle. To add a buffer to one is a programming
// error.
#pragma once

#include <cstdint>

#include "common/devices/udma/udma.h"

constexpr std::uint32_t NUM_PIPR_IDMA_CHANNELS = 2;

struct pipr_idma_handle_t;

// The caller's record of a buffer, in both directions. Adding the buffer fills it in, and the
// callback gets it back.
struct dma_config_data_t {
    void *buffer;
    std::uint32_t size;   // in bytes
    std::uint16_t lines;  // this and the flags only for output
    bool soi, eoi;        // the start and the end of an image
};

// Runs in the driver's thread, once for each finished buffer. It may add buffers.
using pipr_idma_callback_t = void (*)(dma_config_data_t *record, pipr_idma_handle_t *handle);

// What the numbered bits of the channel's configuration register ICR mean isn't known.
struct pipr_idma_cfg_t {
    udma_cfg_t udma;
    std::uint8_t chan = 0;
    std::uint8_t icr_bits7_8 = 0;
    bool icr_bit6 = false;
    std::uint8_t bpp = 8;  // 1, 2, 4 or 8
};
// The channel may be closed.
void pipr_idma_set_config(const pipr_idma_cfg_t *cfg);

// Returns -1 when the channel is open already. One that doesn't exist is a programming error.
int pipr_idma_open(pipr_idma_handle_t **handle, std::uint32_t chan);
// Stops the transfer, if any.
int pipr_idma_close(pipr_idma_handle_t *handle);

int pipr_idma_register_notifcation_callback(pipr_idma_handle_t *handle,
                                            pipr_idma_callback_t callback);
int pipr_idma_set_line_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes);

// The buffer's bytes must be in memory, not only in the data cache. `soi` and `eoi` mark the start
// and the end of the image; `record` may be null. From the first start until the end of the image,
// added buffers start by themselves.
int pipr_idma_add_input_buffer(pipr_idma_handle_t *handle, void *buffer, std::uint32_t size,
                               bool soi, bool eoi, dma_config_data_t *record);
// Starts the buffers that wait. Does nothing while the channel still has others.
int pipr_idma_start_xfer(pipr_idma_handle_t *handle);
// Whether an image was started and hasn't ended.
int pipr_idma_query_is_dma_in_progress(pipr_idma_handle_t *handle, bool *running);
// Stops the channel. If it had buffers, it must be closed then.
int pipr_idma_soft_reset_idma(pipr_idma_handle_t *handle);

// These only keep the values: no register is written. pipr_idma_set_config() sets up the channel.
// A depth is 1, 2, 4 or 8, the field (ICR's bits 7 and 8) at most 2, and a burst 16, 32 or 64
// bytes.
int pipr_idma_output_width_in_bpp(pipr_idma_handle_t *handle, std::uint8_t bpp);
int pipr_idma_set_icr_field(pipr_idma_handle_t *handle, std::uint8_t value);
int pipr_idma_set_burst_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes);

void pipr_idma_dump_regs();
void pipr_idma_init();
