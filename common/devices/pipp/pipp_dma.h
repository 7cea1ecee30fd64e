// pipp_dma.h: the colour pipeline's two input channels and four output channels.
//
// Functions return 0, or -1 where they say so. A null or closed handle is a programming error, but
// these functions of an input channel return -1 for one: close, line width, row height and start.
#pragma once

#include <cstdint>

#include "common/devices/udma/udma.h"

constexpr std::uint32_t NUM_PIPP_IDMA_CHANNELS = 2;
constexpr std::uint32_t NUM_PIPP_ODMA_CHANNELS = 4;

// A row is four lines here, which the pipeline makes at a time. The generators call each line a
// row.
constexpr std::uint32_t pipp_row_lines = 4;
// For the colour registration enhancement (CRE mode), it also reads so many lines above and below.
constexpr std::uint32_t pipp_cre_margin_lines = 2;

struct pipp_idma_handle_t;
struct pipp_odma_handle_t;

// Runs in the driver's thread, once for each finished buffer. It may add buffers.
using pipp_dma_callback_t = void (*)(void *user_data);

struct pipp_buffer_part {
    const void *data = nullptr;
    std::uint32_t bytes = 0;
};

// --- input

struct pipp_idma_cfg_t {
    udma_cfg_t udma;
    std::uint8_t burst_code = 0;  // 0, 1 or 3 for 16, 32 or 64 bytes
    std::uint8_t chan = 0;
    bool cre_mode = false;
};
void pipp_idma_set_config(const pipp_idma_cfg_t *cfg);

// Returns -1 when the channel is open already.
int pipp_idma_open(pipp_idma_handle_t **handle, std::uint32_t chan);
// Stops the transfer, if any.
int pipp_idma_close(pipp_idma_handle_t *handle);

int pipp_idma_register_notifcation_callback(pipp_idma_handle_t *handle,
                                            pipp_dma_callback_t callback);
int pipp_idma_set_line_width_in_bytes(pipp_idma_handle_t *handle, std::uint32_t bytes);
// At most pipp_row_lines. The margins of CRE mode are added.
int pipp_idma_row_height_in_lines(pipp_idma_handle_t *handle, std::uint32_t lines);
// 16, 32 or 64.
int pipp_idma_set_burst_width_in_bytes(pipp_idma_handle_t *handle, std::uint32_t bytes);
bool pipp_idma_get_cre_mode(const pipp_idma_handle_t *handle);

// Queues a strip of at least 4 lines, or 8 in CRE mode. Lines that don't fill a row are held back
// for the next strip, so the buffer must stay until that one is done. `num_lines` counts the
// strip's lines and, except at the start of the image, pipp_idma_get_remainder_lines(). An image
// should have a multiple of 4 lines; in CRE mode it must. `soi` and `eoi` mark its first and its
// last strip. The line width must be set.
int pipp_idma_add_input_buffer(pipp_idma_handle_t *handle, std::uint32_t num_lines,
                               const void *buffer, bool soi, bool eoi, void *user_data);
// The lines of earlier strips that haven't come out yet. They outlast the closing of the channel.
std::uint32_t pipp_idma_get_remainder_lines(const pipp_idma_handle_t *handle);
// How many lines come out for a strip with that `num_lines`.
std::uint32_t pipp_idma_get_output_lines(const pipp_idma_handle_t *handle, std::uint32_t num_lines,
                                         bool eoi);

// Queues one row. The second part may be empty.
int idma_add_descriptor(pipp_idma_handle_t *handle, pipp_buffer_part first, pipp_buffer_part second,
                        void *user_data, bool last_of_buffer);
int pipp_idma_start_xfer(pipp_idma_handle_t *handle);
// Resets the channel whose number is at `chan`. Returns -1 for a null pointer.
int pipp_idma_soft_reset_idma(const std::uint32_t *chan);

// --- output: cyan, magenta, yellow and black

// Returns -1 when the channel is open already.
int pipp_odma_open(pipp_odma_handle_t **handle, std::uint32_t chan);
// Stops the transfer, if any.
int pipp_odma_close(pipp_odma_handle_t *handle);

// Writes the channel's configuration again, which is always the same.
int pipp_odma_apply_config(pipp_odma_handle_t *handle);
int pipp_odma_register_notification_callback(pipp_odma_handle_t *handle,
                                             pipp_dma_callback_t callback);
void pipp_odma_set_line_width_in_bytes(pipp_odma_handle_t *handle, std::uint32_t bytes);

// Queues an output buffer, with a descriptor for each row. The line width must be set. Buffers that
// are added during a transfer follow it by themselves. Returns -1 for a buffer without bytes.
int pipp_add_output_dma_buffer(pipp_odma_handle_t *handle, void *buffer, std::uint32_t size,
                               void *user_data);
// Queues a single descriptor of an output buffer: "input" is what comes in from the pipeline.
// Returns -1 for one without bytes.
int pipp_odma_add_input_buffer(pipp_odma_handle_t *handle, void *buffer, std::uint32_t size,
                               void *user_data, bool last_of_buffer);
int pipp_odma_start_xfer(pipp_odma_handle_t *handle);
// Waits until the last buffer of a started chain is full.
void pipp_odma_wait_for_desc_done(std::uint32_t chan);

// Three of the functions above, for callers that reach them through a table.
struct pipp_odma_ops_t {
    decltype(&pipp_add_output_dma_buffer) add_buffer;
    decltype(&pipp_odma_set_line_width_in_bytes) set_line_width;
    decltype(&pipp_odma_register_notification_callback) register_callback;
};
int pipp_odma_get_ops(const pipp_odma_ops_t **ops);
