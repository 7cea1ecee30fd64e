// jpeg_strip_path.h: the two ways of the strip compressor, codec and software, as the code that is
// common to them sees them.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

constexpr int jpeg_best_quality = 100;

struct jpeg_strip_format {
    int image_height, strip_height, image_width;
    int dpi;
    int bytes_per_pixel, quality;

    int row_bytes() const { return image_width * bytes_per_pixel; }
};

// Functions return false after a failure.
class jpeg_strip_path {
public:
    virtual ~jpeg_strip_path() = default;

    virtual bool init(const jpeg_strip_format &format) = 0;
    // `pixels` is at most a row; the rest is white. The page's last row finishes the file. It is
    // handed out without its JFIF header, which the client has by then.
    virtual bool add_row(byte_span pixels) = 0;
    // Whether the file's header, which has the height, can still be changed.
    virtual bool can_end_early() const = 0;
    // Finishes the file at the rows that have come.
    virtual bool end_early() = 0;
    // Before the first row of each page.
    virtual bool start_page() = 0;

    jpeg_data_hook data_out, done;  // the client's

    void hand_out(byte_span piece, bool is_last) const
    {
        if (const jpeg_data_hook &hook = is_last ? done : data_out)
            hook(piece.data(), static_cast<std::uint32_t>(piece.size()));
    }
};

// Null when memory is short. The first waits for the codec. Both count the file's bytes in
// JPEG_SESS_BYTES_GENERATED; the first doesn't count the segment that follows the file's SOI.
jpeg_strip_path *jpeg_hw_strip_compress_open(jpeg_session_t &session);
jpeg_strip_path *jpeg_sw_strip_compress_open(jpeg_session_t &session);
