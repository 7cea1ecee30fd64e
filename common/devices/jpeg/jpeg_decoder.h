// jpeg_decoder.h: decodes a baseline image on the codec, in one run.
//
// The session's strip has the file as its source, and says how many rows the destination takes.
// Whenever that is full, notify_ready gets the rows and names the next buffer. Rows are as wide as
// the image in whole MCUs plus the session's `video_line_padding`, and the image is padded to whole
// MCU rows.
#pragma once

#include "common/devices/jpeg/jpeg_dev.h"

// Decodes what the session asks for. The caller holds the decoder's semaphore. Returns -1 when the
// request is refused, else 0: the outcome is in the session's counters and error word. The session
// keeps the device.
int jpeg_hw_decompress(jpeg_session_t *session);

// One run over the session's strip. Returns how many bytes the last output buffer got, 0 when the
// run failed, or -1 when it didn't begin.
int jpeg_hw_decode(jpeg_session_t &session);

// Opens the decoder, unless the session has a device. Returns the session's device, or null.
jpeg_dev_desc_t *jpeg_attach_decoder_dev(jpeg_session_t &session);

// Whether the core is within an image.
bool jpeg_hw_decoder_busy(const jpeg_dev_desc_t &dev);
// Whether it has decoded one, until the interrupt handler acknowledges that.
bool jpeg_hw_decoder_done(const jpeg_dev_desc_t &dev);

// The device's in_cb and out_cb.
bool JPEG_DMA_IN_cb(jpeg_session_t &session);
bool POGO_DMA_OUT_cb(jpeg_session_t &session);
