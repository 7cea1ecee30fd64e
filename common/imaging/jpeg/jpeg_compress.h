// jpeg_compress.h: compresses an image that lies whole in memory.
//
// The session has the image format, the pixels as its source, and room for the file as its
// destination, which begins on a cache line. notify_done is called once when the file is complete;
// its length is then JPEG_SESS_BYTES_GENERATED.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

// On the codec, which leaves the file in the destination buffer; or with jpeg_sw_encoder() when
// that fails, which the error word then shows. Returns 0 or -1.
int jpeg_compress(jpeg_session_t *session);

// In software. Hands each piece of the file to notify_ready, the last one too, and goes on at the
// start of the session's destination buffer. Without that callback the file must fit, and stays
// there. Returns 0, or -1 after a call of notify_error.
int jpeg_sw_encoder(jpeg_session_t *session);
