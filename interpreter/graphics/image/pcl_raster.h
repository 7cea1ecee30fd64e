// pcl_raster.h: PCL 5's raster graphics: rows that start at the cursor and turn with the page.
//
// There is one image at a time. When memory is lacking, the page is dropped. Then, and when the job
// is cancelled, the calls below return false, and the image's further rows are ignored.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "interpreter/graphics/image/image.h"

struct PDI1rasterFormat {
    int width;
    int height;  // negative when it isn't known
    IMGsourceMode mode;
    int resolution;  // pixels in an inch; a divisor of 7200

    // Instead of the resolution: the size in piu (1/7200 inch).
    std::optional<PDIipoint> destination;

    // Each row starts at the cursor and moves it on. Otherwise the cursor only places the first
    // row, and stays.
    bool followsCursor;
};

// From the cursor to the edge of the page bitmap in the direction of a row, in piu.
int PDI1rasterRoom();

// Begins an image, and ends the one before.
bool PDI1imagesetup(const PDI1rasterFormat &format);

// Adds `count` rows. Calls fill(row) to write each one that isn't off the page.
bool PDIputgraph(int count, void (*fill)(std::span<std::uint8_t> row));

// Draws the rows that are still held, and ends the image.
bool PDI1rasterEnd();
