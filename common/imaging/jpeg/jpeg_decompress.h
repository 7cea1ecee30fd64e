// jpeg_decompress.h: decodes a JPEG file in memory to rows of grey or RGB bytes.
//
//     jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
//     if (jpeg_read_header(session.get(), file) != 0)
//         return;
//     jpeg_set_session_strip(session.get(), jpeg_create_strip(...));  // the file, room for rows
//     session->notify_ready = take_rows;
//     jpeg_decompress(session.get());
//
// notify_ready gets up to as many rows at a time as the strip has lines, each `info.line_width`
// pixels plus the video line padding wide. The codec adds white rows to fill the last MCU row.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

// Beyond these limits the software decoder refuses a file: it holds all of a progressive one in
// memory.
constexpr std::int64_t jpeg_most_pixels = 50'000'000;
constexpr int jpeg_most_scans = 500;

// Fills the session's info, and chooses between codec and software, which also decodes while a scan
// has the codec. Returns 0, or -1 for a file that is refused.
int jpeg_read_header(jpeg_session_t *session, byte_span file);

// Negative after a failure. Else the codec gives the bytes decoded, and the software 0.
int jpeg_decompress(jpeg_session_t *session);

// --- the software library. These return 0 or -1.

// CMYK files are delivered as RGB, so they have three planes here.
int jpeg_sw_read_header(jpeg_session_t *session, const void *buffer, int length);
int jpeg_sw_decompress(jpeg_session_t *session);

// Turns a file of `length` bytes clockwise by a quarter, without loss; a partial last MCU row is
// dropped. `*destination` is null, or a block from the memory manager with room for `length` bytes.
// It is allocated or replaced by a larger one as needed, and is the caller's to free.
int jpeg_sw_rotate(const void *source, std::uint8_t **destination, int length,
                   int *turned_length = nullptr);
