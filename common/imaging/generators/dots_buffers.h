// dots_buffers.h: images of dots with memory of their own, and their way from bands and into bands.
#pragma once

#include "common/imaging/generators/buffers.h"
#include "common/imaging/generators/dots.h"

struct owned_dots {
    buffer_owner buffer;
    dots view;
};

// An image that isn't cleared. It has no buffer when memory is short.
owned_dots make_dots(std::uint32_t width, std::uint32_t rows, std::uint32_t depth);

// A view of the band's dots, which stay in the band's memory.
dots dots_of_band(const PLANED &plane);
// The bands of a sheet that a generator makes itself have so many rows, but for the last one.
constexpr std::uint32_t sheet_band_rows = 64;
// A black band of a sheet, with 600 dpi. Null when memory is short.
band_owner make_dots_band(owned_dots image, bool is_last);

// Collects the bands of a halftoned page.
class dots_collector {
public:
    // Copies the band's rows. The page says how many to expect. Returns false when memory is short.
    bool append(const PAGE_DATA &page, const PLANED &band);

    bool is_empty() const { return rows_.is_empty(); }
    // What was collected, until more is added.
    dots view() const;
    // Gives it away, and leaves the collector empty.
    owned_dots take();

private:
    row_store rows_;
    dots format_;  // width and depth
};
