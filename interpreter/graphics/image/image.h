// image.h: puts a raster image on the page, row by row.
//
//     IMGimage image;
//     image.begin(state, {.swidth = 100, .sheight = 50, .srcFormat = IMGSrc8Bit, .Xform = m});
//     for each row: { if (image.wantsRow()) fill(image.row()); image.putRow(); }
//     image.end();
//
// Each device pixel takes the sample that its centre falls on; nothing is interpolated. An image
// whose edges run along the device's axes is first stretched to whole pixels, at least one each
// way. It is the source of the current raster operation, with the current fill, transparency and
// halftone, none of which may change before end(). Only a few rows are held at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "interpreter/graphics/device/matrix.h"
#include "interpreter/render/surface/result.h"

// Samples are ink: 0 is white.
enum IMGsourceMode : std::uint8_t {
    IMGSrc1Bit,  // the first pixel is the highest bit of the first byte
    IMGSrc8Bit,
};

constexpr int IMG_MAX_SOURCE_SIZE = 1 << 20;

struct IMGsetupParams {
    std::int32_t swidth = 0, sheight = 0;
    IMGsourceMode srcFormat = IMGSrc8Bit;
    PDIdmatrix Xform;     // from (column, row) to device space
    bool clipped = true;  // by the clip region, else only by the page
};

// What an image found no memory for.
enum IMGshortage : std::uint8_t {
    IMG_NO_PATCH_TABLE,  // or anything else that begin() needs
    IMG_NO_THRESHOLDS,
    IMG_NO_SCAN_LINES,
    IMG_NO_PATCH,
    IMG_NO_PLANES,
    IMG_NO_MASK,
    IMG_NO_DRAWING,  // the display list had none
};

struct IMGstate;

// After a result other than DL_SUCCESS the image has ended, and further rows are ignored. That is
// DL_STOP for a cancelled job; all others mean that memory is lacking.
class IMGimage {
public:
    // An image that is empty, degenerate or off the page succeeds, and wants no rows.
    DLresult begin(PDIstate *state, const IMGsetupParams &info);

    // Whether the next row shows on the page. If so, the caller writes it to row() before putRow().
    bool wantsRow() const;
    std::span<std::uint8_t> row() const;

    DLresult putRow();        // for every row, wanted or not
    bool isComplete() const;  // no further row will be wanted

    // Draws the rows that are still held, also when fewer came than were announced.
    DLresult end();
    void abandon();  // ends the image without them

    // Valid after a result that means that memory is lacking.
    IMGshortage shortage() const { return lastShortage; }

private:
    struct release {
        void operator()(IMGstate *imgState) const;
    };

    DLresult checked(DLresult result);

    std::unique_ptr<IMGstate, release> imgState;
    IMGshortage lastShortage = IMG_NO_PATCH_TABLE;
};
