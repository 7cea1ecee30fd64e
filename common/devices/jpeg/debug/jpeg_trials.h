// jpeg_trials.h: for trying out the JPEG codec by hand. The firmware itself calls none of these.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

// A notify_done callback for a decoder whose strip holds the whole image: saves that as
// "/Region1/dec.2nd.pnm", unless jpeg_save_images is off. Returns 0, or -1 when the strip holds
// only a part of the image, or the file can't be written.
int decoder_done_cb(jpeg_session_t *session);

// A grey image of `size` by `size` pixels, which count from 0 to 255 again and again. `bytes` gets
// its length. For mem_free(). Null for a size below 16, or when memory is short.
std::uint8_t *generate_square_img(int size, int *bytes);

// A new session with the mode, limits and callbacks of this one, and nothing of its image. Halts
// when memory is short.
jpeg_session_t *jpeg_clone_session(const jpeg_session_t *session);
