// strip_writer.h: puts the rows of an image into strips for the image generator, turning it on the
// way, and sends them.
//
// Upright, each strip is sent when it is full. A turned image is complete in no strip before its
// last row has come, so all its strips are held until then.
#pragma once

#include <vector>

#include "common/print/parsers/raster/page_layout.h"
#include "common/print/parsers/support/parser_job.h"

class strip_writer {
public:
    // `size` is that on the paper. Pixels are luminance (1 byte) or, upright only, RGB (3 bytes).
    strip_writer(parser_job &job, print_page_t *page, dot_size size, std::uint32_t pixel_bytes,
                 page_turn turn);

    // What the strips hold: the image, padded with white as the image pipes need it.
    std::uint32_t padded_width() const { return padded_width_; }
    std::uint32_t padded_height() const { return padded_height_; }

    // Where the next row of the unturned image is to be written. Null after a cancel.
    std::uint8_t *begin_row();
    // After the last row, all strips have been sent.
    void end_row();

private:
    bool allocate_strip(std::uint32_t index);
    bool allocate_all_strips();
    std::uint32_t rows_of_strip(std::uint32_t index) const;
    std::uint8_t *strip_row(std::uint32_t y) const;
    void turn_tile(std::uint32_t rows);
    void send_strip(std::uint32_t index);

    parser_job &job_;
    print_page_t *page_;
    page_turn turn_;
    std::uint32_t width_;
    std::uint32_t height_;
    std::uint32_t padded_width_;
    std::uint32_t padded_height_;
    std::uint32_t pixel_bytes_;
    std::vector<buffer_owner> strips_;
    buffer_owner tile_;  // rows that wait to be turned together
    std::uint32_t rows_done_ = 0;
};
