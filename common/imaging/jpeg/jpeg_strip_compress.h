// jpeg_strip_compress.h: makes a JPEG file of each page while its rows arrive.
//
//     open, init, set_callbacks, then for each page: run ... run with `last`, restart; then close
//
// The file is handed out in small pieces as it is coded. So a client has the first ones long before
// the page is scanned, and a page takes little memory.
//
// One thread uses a compressor from open to close. Only one can be open on the codec; a second
// waits. While a picture that is printed has the codec, the software library does the work.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

// `software`: not on the codec, even if that is free. Null when memory is short.
jpeg_session_t *jpeg_strip_compress_open(bool software = false);

// How many rows a scan usually gives at a time.
constexpr int jpeg_scan_strip_height = 16;

// `strip_height`, at most the image's, is how many rows a run usually gets; it sizes the codec's
// buffer. Pixels are grey (1 byte) or RGB (3). Returns 1, or 0: the compressor must still be
// closed.
int jpeg_strip_compress_init(jpeg_session_t *session, int image_height, int strip_height,
                             int image_width, int dpi, std::uint8_t bytes_per_pixel,
                             std::uint8_t quality);

// `data_out` gets the pieces of a file but the last, which goes to `done`.
void jpeg_strip_compress_set_callbacks(jpeg_session_t *session, jpeg_data_hook data_out,
                                       jpeg_data_hook done);

// Adds rows of `row_pixels` each. They are cut to the image's width, or padded with white; those
// beyond its height are left out. A page that ends early is padded to its height if `pad` is set,
// or if its header has been handed out; else it has the height that came. Returns 1, or 0 from a
// failure on until the restart.
int jpeg_strip_compress_run(jpeg_session_t *session, const void *data, int row_pixels, int rows,
                            bool last, bool pad = true);

// Ends the page, unless its last run has, and prepares for another of the same size.
void jpeg_strip_compress_restart(jpeg_session_t *session);

// Drops a page that hasn't been ended.
void jpeg_strip_compress_close(jpeg_session_t *session);
