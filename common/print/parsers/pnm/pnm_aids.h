// pnm_aids.h: for trials with the JPEG codec by hand. The PNM parser itself needs none of them.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

// A notify_done callback for a decoder whose strip holds the whole image: saves that as
// "/Region1/dec.2nd.pnm". Returns 0, or -1 when the file can't be written.
int decoder_done_cb(jpeg_session_t *session);

// Bytes that count from 0 to 255 again and again, for mem_free(). Null for a size below 16.
std::uint8_t *generate_square_img(int size, int *bytes);

// A new session with the mode, limits and callbacks of this one, and nothing of its image.
jpeg_session_t *jpeg_clone_session(const jpeg_session_t *session);
