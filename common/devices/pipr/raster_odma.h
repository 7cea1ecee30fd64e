// raster_odma.h: the raster pipeline's output channel.
//
// "Input" in the names below is what comes in from the pipeline. The channel writes it to memory.
//
// Functions return 0, or -1 for a null or closed handle. To add a buffer to one is a programming
// error.
#pragma once

#include <cstdint>

constexpr std::uint32_t NUM_RASTER_ODMA_CHANNELS = 1;

struct dma_config_data_t;
struct raster_odma_handle_t;

// Runs in the driver's thread, once for each finished buffer. It may add buffers.
using raster_odma_callback_t = void (*)(dma_config_data_t *record, raster_odma_handle_t *handle);

// The depth of the dots that leave the pipeline.
enum raster_odma_width : std::uint8_t {
    odma_1_bit,
    odma_2_bits,
    odma_4_bits,
    odma_8_bits,
    odma_16_bits,
    odma_32_bits,
    odma_24_bits,
};

// What the numbered bits of the configuration register mean isn't known.
struct raster_odma_cfg_t {
    std::uint32_t chan = 0;
    bool bit21 = false, bit20 = false, bit19 = false, bit18 = false, bit17 = false;
    bool enable = true;
    raster_odma_width data_width;
    std::uint8_t bits0_1 = 0;
};
// The channel may be closed.
void raster_odma_set_cfg(const raster_odma_cfg_t *cfg);

// Returns -1 when there is no such channel, or it is open already.
int raster_odma_open(raster_odma_handle_t **handle, std::uint32_t chan);
// Stops the transfer, if any.
int raster_odma_close(raster_odma_handle_t *handle);

int raster_odma_register_callback(raster_odma_handle_t *handle, raster_odma_callback_t callback);
int raster_odma_set_line_width_in_bytes(raster_odma_handle_t *handle, std::uint32_t bytes);
// Sets the depth of the output's dots. One that raster_odma_width lacks is a programming error.
int raster_odma_set_input_data_width(raster_odma_handle_t *handle, std::uint8_t bpp);

// Adds an output buffer: `size` bytes for the pipeline to fill; -1 for an empty one. `soi` and
// `eoi` mark the start and the end of the image. `lines` is only kept in the record, which may be
// null. Buffers that are added during a transfer follow it by themselves.
int raster_odma_add_input_buffer(raster_odma_handle_t *handle, void *buffer, std::uint32_t size,
                                 std::uint16_t lines, bool soi, bool eoi,
                                 dma_config_data_t *record);
// Starts the buffers that wait, as one chain. Does nothing while the channel still has others.
int raster_odma_start_xfer(raster_odma_handle_t *handle);
// Waits until the last buffer of a started chain is full.
void raster_odma_wait_for_desc_done(std::uint8_t chan);
int raster_odma_is_busy(raster_odma_handle_t *handle, bool *busy);

// Stops the channel. If it had buffers, it must be closed then.
void raster_odma_soft_reset(std::uint8_t chan);
// For the driver's thread, when the channel has reported the reset's end.
void raster_odma_soft_reset_complete(std::uint8_t chan);

void raster_odma_dump_regs();
void raster_odma_init();
