// jpeg_header.h: reads the segments before the first scan of a JPEG file, and writes the first one.
//
// A segment is 0xFF, its marker, a big-endian length that counts itself, and the data. SOI, EOI and
// RST have neither length nor data.
#pragma once

#include <array>

#include "common/devices/jpeg/session/jpeg_session.h"

enum jpeg_marker : std::uint8_t {
    jpeg_sof0 = 0xC0,  // baseline; the other frame types follow
    jpeg_sof2 = 0xC2,  // progressive
    jpeg_dht = 0xC4,
    jpeg_sof15 = 0xCF,
    jpeg_rst0 = 0xD0,
    jpeg_soi = 0xD8,
    jpeg_eoi = 0xD9,
    jpeg_sos = 0xDA,
    jpeg_dqt = 0xDB,
    jpeg_dri = 0xDD,
    jpeg_app0 = 0xE0,
    jpeg_app1 = 0xE1,
    jpeg_app2 = 0xE2,
    jpeg_app14 = 0xEE,
    jpeg_marker_prefix = 0xFF,  // as a marker: a fill byte
};

constexpr std::size_t jpeg_marker_size = 2;  // with its prefix

// Whether a length follows this byte after 0xFF. 0 is the stuffing of scan data, and 1 a marker
// without data.
constexpr bool jpeg_has_length(std::uint8_t marker)
{
    return marker > 1 && marker != jpeg_marker_prefix && (marker < jpeg_rst0 || marker > jpeg_eoi);
}

enum jpeg_header_result : int {
    jpeg_header_parsed = 0,
    jpeg_header_refused = 1,
    // Progressive, in several scans, RGB-coded or CMYK: jpeg_sw_read_header() has to fill the info.
    jpeg_header_needs_software = 2,
};

// Fills the session's info, and the geometry of its setup. A buffer that ends between two segments
// before the scan is no error; `info.valid` tells whether the size was found.
jpeg_header_result jpeg_parse_header(jpeg_session_t *session, const void *buffer, int length);
// The same for an info record alone.
jpeg_header_result jpeg_determine_img_dim(const void *buffer, int length, jpeg_info_t *info);

// The data of the first segment before the scan that has this marker and begins with `name`. Empty
// when there is none.
byte_span jpeg_find_segment(byte_span file, std::uint8_t marker, std::string_view name = {});

// How a JFIF file begins: its SOI, and a segment with the resolution. The codec writes only the
// SOI.
constexpr std::size_t jpeg_jfif_header_size = 20;
std::array<std::uint8_t, jpeg_jfif_header_size> jpeg_jfif_header(int dpi);

// Rewrites the height in a baseline header. Returns false when the bytes hold no frame header.
bool jpeg_patch_height(std::span<std::uint8_t> file, int height);
