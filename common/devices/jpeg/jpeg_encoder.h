// jpeg_encoder.h: encodes on the codec: baseline, with the standard tables, colour as 4:2:0. The
// caller holds the encoder's semaphore; failures are in the session's error word.
#pragma once

#include "common/devices/jpeg/jpeg_dev.h"

// --- a whole image, which the session's strip holds

// Pads a copy with white where the image doesn't fill its MCUs; the header counts the added rows.
// Returns 0 with the file's length in JPEG_SESS_DST_BYTE_LEN, or -1.
int jpeg_hw_compress(jpeg_session_t *session);
// Whether buffers, MCU and strip allow a run. The log lines begin with `prefix`.
bool jpeg_is_fit_for_encoding(jpeg_session_t &session, const char *prefix);

// --- step by step: open, build the chains, start, wait

// Opens the device unless the session has it, and fills the session's info. Returns 0 or -1.
int jpegdrvr_open_hw_encoder(jpeg_session_t &session);
// Builds the strip's two DMA chains. Its source is the padded copy, if it has one.
bool init_encoder_io(jpeg_session_t &session, jpeg_strip_desc_t &strip);
// Programs the codec for the session's strip, and starts both chains.
bool jpeg_encoder_start(jpeg_session_t &session);

// Waits for a whole image, and frees the chains. Returns the length of the coded data, or -1.
int jpegdrvr_get_encoder_data(jpeg_session_t &session);

// What has happened while a strip was coded.
constexpr int jpeg_strip_input_done = 1;   // the strip has been read
constexpr int jpeg_strip_output_done = 2;  // the hooks got output
constexpr int jpeg_strip_eoi = 4;          // the image has ended
constexpr int jpeg_strip_encoded = 8;      // the codec has signalled jpeg_ev_encoded
// Waits until a strip has been read, and after the last one until the image has been written. Hands
// the output to the session's hooks whenever the buffer is full or the image ends. The input chain
// is then ready for trigger_incoming(). Returns the bits above, or 0 after a failure.
int jpeg_hw_strip_get_encoder_data(jpeg_session_t &session, bool is_last);

// The device's in_cb and out_cb.
bool POGO_DMA_IN_cb(jpeg_session_t &session);
bool JPEG_DMA_OUT_cb(jpeg_session_t &session);
