// jbig.h: the two JBIG (ITU-T T.82) blocks. Each has one user at a time, who goes through:
//
//     jbig_open(&handle, JBIG_DECODER_BLOCK);
//     jbig_set_bih_params(handle, jbig_no_ctrl8, xd, yd, l0, options);
//     jbig_add_input_buffer(handle, ...);     // before or after the start
//     jbig_add_output_buffer(handle, ...);
//     jbig_start_transaction(handle, callback);
//     ...                                     // more buffers, as the callback reports progress
//     jbig_close(handle);
//
// Coded data is a BIE without its header, cut anywhere. Raw rows are packed, most significant bit
// first.
//
// Unless stated otherwise, functions return 0, or -1 for a null or closed handle.
#pragma once

#include <cstdint>

struct jbig_handle_t;

constexpr std::uint32_t jbig_header_size = 20;  // of a BIE

constexpr std::uint8_t JBIG_CODEC_BLOCK = 0;    // encodes and decodes
constexpr std::uint8_t JBIG_DECODER_BLOCK = 1;  // only decodes

// Option bits of the image header. The blocks ignore the others.
constexpr std::uint32_t JBIG_OPTION_LRLTWO = 0x40;  // the two-line template
constexpr std::uint32_t JBIG_OPTION_TPBON = 0x08;   // typical prediction

// --- progress

// The status word of the callback has one of these three bits.
constexpr std::uint32_t JBIG_STATUS_INPUT_DONE = 0x10000000;   // with the buffer's tag
constexpr std::uint32_t JBIG_STATUS_OUTPUT_DONE = 0x20000000;  // with the buffer's tag
constexpr std::uint32_t JBIG_STATUS_CORE = 0x40000000;         // the core has stopped; no tag
// With JBIG_STATUS_OUTPUT_DONE: how many rows are still to be decoded. 0 ends the image.
constexpr std::uint32_t JBIG_STATUS_ROWS_MASK = 0x0FFFFFFF;
// With JBIG_STATUS_CORE: the data or the parameters were bad, and no more rows will come.
constexpr std::uint32_t JBIG_STATUS_ERROR_MASK = 0x03FF0000;

// Callbacks run in the driver's event thread and must not wait. They may add buffers.
using jbig_callback_t = void (*)(void *tag, std::uint32_t status);
using jbig_output_done_t = void (*)(void *tag);

// --- handles

// Waits until the block is free. The handle is set to decode. Returns -1 when there is no such
// block.
int jbig_open(jbig_handle_t **handle, std::uint8_t block);
// Stops the transaction, if any, and forgets all buffers.
int jbig_close(jbig_handle_t *handle);

// --- configuration. It reaches the registers when a transaction starts.

struct jbig_config_t {
    std::uint8_t block;  // the handle's; changing it has no effect
    bool decode;
    bool ctrl15;               // also enables low_bits
    bool three_line_template;  // else the context template has two lines
    bool tpbon;
    bool ctrl12, ctrl9, ctrl8;        // bits of the core's configuration; nobody knows what they do
    std::uint8_t low_bits;            // seven more such bits
    std::uint32_t xd;                 // pixels in a row
    std::uint32_t yd;                 // rows
    std::uint32_t l0;                 // rows in a stripe
    std::uint32_t output_line_bytes;  // longer decoded rows are cut, shorter ones padded with 0
};

int jbig_get_config(jbig_handle_t *handle, jbig_config_t *config);
int jbig_set_config(jbig_handle_t *handle, const jbig_config_t *config);

constexpr std::uint32_t jbig_row_bytes(std::uint32_t xd)
{
    return xd / 8 + (xd % 8 != 0);
}

// For `select_ctrl8` below: leaves the bit ctrl8 unset, whose meaning isn't known.
constexpr std::uint8_t jbig_no_ctrl8 = 0;

// Configures from an image header. An output row has jbig_row_bytes().
int jbig_set_bih_params(jbig_handle_t *handle, std::uint8_t select_ctrl8, std::uint32_t xd,
                        std::uint32_t yd, std::uint32_t l0, std::uint32_t options);

int jbig_select_decode(jbig_handle_t *handle);
int jbig_select_encode(jbig_handle_t *handle);
int jbig_set_tpbon(jbig_handle_t *handle);
int jbig_clear_tpbon(jbig_handle_t *handle);
int jbig_set_template_2(jbig_handle_t *handle);  // three lines
int jbig_set_template_0(jbig_handle_t *handle);  // two lines
int jbig_set_ctrl15(jbig_handle_t *handle);
int jbig_clear_ctrl15(jbig_handle_t *handle);
int jbig_set_ctrl12(jbig_handle_t *handle);
int jbig_clear_ctrl12(jbig_handle_t *handle);
int jbig_set_ctrl9(jbig_handle_t *handle);
int jbig_clear_ctrl9(jbig_handle_t *handle);
int jbig_set_ctrl8(jbig_handle_t *handle);
int jbig_clear_ctrl8(jbig_handle_t *handle);
int jbig_set_low_bits(jbig_handle_t *handle, std::uint8_t value);
int jbig_clear_low_bits(jbig_handle_t *handle);
int jbig_set_config_word3(jbig_handle_t *handle, std::uint32_t xd);
int jbig_set_config_word4(jbig_handle_t *handle, std::uint32_t yd);
int jbig_set_config_word5(jbig_handle_t *handle, std::uint32_t l0);
int jbig_set_config_word6(jbig_handle_t *handle, std::uint32_t output_line_bytes);

// --- buffers. They must stay until they are reported done or the transaction is stopped.

// How many buffers, of both directions together, may be outstanding.
constexpr std::uint32_t JBIG_MAX_BUFFERS = 300;

// Also fail for an empty buffer, beyond JBIG_MAX_BUFFERS, and when memory is short.
int jbig_add_input_buffer(jbig_handle_t *handle, const void *data, std::uint32_t size, void *tag);
// The caller invalidates the buffer in the data cache first.
int jbig_add_output_buffer(jbig_handle_t *handle, void *data, std::uint32_t size, void *tag);
// Says that no more coded data will come. A decoder that still lacks rows then reports an error
// instead of waiting. Uses one of the JBIG_MAX_BUFFERS, and isn't reported to the callback.
int jbig_end_input(jbig_handle_t *handle);

// --- transactions. Only jbig_stop_transaction() and jbig_close() end one.

// Returns -1 while one is running, too.
int jbig_start_transaction(jbig_handle_t *handle, jbig_callback_t callback);
// Forgets all buffers and both callbacks, which aren't called after this.
int jbig_stop_transaction(jbig_handle_t *handle);
// For an encoder whose core has stopped: gives the bytes left unused in the current output buffer.
// This and jbig_read_status() accept a closed handle.
int jbig_finish_output(jbig_handle_t *handle, std::uint32_t *remaining);
// Stops the output engine, as jbig_finish_output() does. The handle may be closed, but not null.
int jbigDisableWriteDMA(jbig_handle_t *handle);
int jbig_is_running(jbig_handle_t *handle, bool *running);
// Gives the bits of JBIG_STATUS_ERROR_MASK that this transaction has met.
int jbig_read_status(jbig_handle_t *handle, std::uint32_t *status);

// --- what the video path uses to keep the decoder supplied with output buffers

struct jbig_api_t {
    int (*add_output_buffer)(jbig_handle_t *handle, void *data, std::uint32_t size, void *tag);
    int (*set_output_line_bytes)(jbig_handle_t *handle, std::uint32_t bytes);
    // Called after the transaction's callback, for each completed output buffer.
    int (*set_output_done_callback)(jbig_handle_t *handle, jbig_output_done_t callback);
};
int jbig_get_api(const jbig_api_t **api);

// Needs the router, the shell and the power manager's objects.
void jbig_init();
