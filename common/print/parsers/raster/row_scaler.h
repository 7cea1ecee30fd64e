// row_scaler.h: scales a grey image row by row, and gives a window of the result.
//
// The centre of dot i lies at source position (i + 1/2) * pixels / dots - 1/2, and the dot is the
// bilinear mix of the pixels around that position, with weights in 256ths. Where there are exactly
// two dots for a pixel, the pixel is repeated instead, which keeps 300 dpi text sharp.
#pragma once

#include "common/print/parsers/raster/page_layout.h"
#include "common/print/parsers/support/parser_job.h"

class row_scaler {
public:
    // `window` lies within `scaled`.
    row_scaler(dot_size source, dot_size scaled, dot_rect window);

    // Source rows come in order. Those that aren't needed may be left out.
    bool needs_row(std::int64_t y) const;
    // After each, take all the rows that have become ready.
    void add_row(std::int64_t y, const std::uint8_t *pixels);
    bool has_row() const;
    void take_row(std::uint8_t *dots);

private:
    struct position {
        std::uint32_t pixel : 24;
        std::uint32_t weight : 8;  // of the pixel after it

        std::uint32_t last_pixel() const { return weight == 0 ? pixel : pixel + 1; }
    };

    static position position_of(std::int64_t dot, std::int64_t pixels, std::int64_t dots);
    position next_position() const;
    // One of the two newest source rows, scaled across.
    std::uint8_t *stored_row(std::int64_t y) const;

    dot_size source_;
    dot_size scaled_;
    dot_rect window_;
    buffer_owner columns_;  // a position for each dot of the window
    buffer_owner rows_;
    std::int64_t newest_row_ = -1;
    std::int64_t rows_taken_ = 0;
};
