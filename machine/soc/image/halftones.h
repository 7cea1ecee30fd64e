// halftones.h: the two halftones of the raster pipeline. Each is made from its block's registers,
// and turns a row of 8-bit tones (0 is white) into dots of depth() bits in place. In bypass depth()
// is 8, and rows pass unchanged.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/core/bus.h"
#include "machine/soc/image/pixel_rows.h"

namespace machine {

// Tiles the page with unit cell 0. The input table gives a pixel its tone. A dot starts to grow at
// its threshold, and is full at the cell's next higher one, or else at the tone of black.
//
// The second cell, the stochastic table and the alternate table only keep their contents.
class threshold_halftone {
public:
    threshold_halftone() = default;
    threshold_halftone(device &registers, unsigned depth);

    void apply(pixel_row &row, std::uint32_t y) const;
    unsigned depth() const { return depth_; }

private:
    using dot_levels = std::array<std::uint8_t, 256>;  // by input pixel

    unsigned depth_ = 8;
    unsigned rows_ = 0, columns_ = 0;
    unsigned shift_ = 0;            // of each row of cells against the one above
    std::vector<dot_levels> cell_;  // empty in bypass
};

// Serpentine error diffusion. A pixel gets the size of the first level, of those that have a size,
// whose threshold it reaches. What differs from that level's density is spread by the eight error
// weights, each taken as a part of their sum:
//
//            *  0  4     in the direction of travel
//      6  1  2  3  5
//            7
//
// Pure white and pure black are printed as they are. The noise and weight tables have no effect.
class error_diffusion {
public:
    // The errors that wait for the next two rows.
    using carried_errors = std::array<std::vector<std::int32_t>, 2>;

    error_diffusion() = default;
    explicit error_diffusion(device &registers);

    void apply(pixel_row &row, std::uint32_t y, carried_errors &errors) const;
    unsigned depth() const { return depth_; }

private:
    struct level {
        std::uint16_t size;
        std::uint16_t density;  // with 8 fraction bits, as errors have
    };

    // How far errors may push a tone beyond white and black.
    static constexpr int overshoot = 256;

    void choose_dots(std::uint8_t *pixels, std::int32_t *errors, std::ptrdiff_t width,
                     std::ptrdiff_t step) const;

    unsigned depth_ = 8;
    std::array<level, 256 + 2 * overshoot> levels_{};  // by tone, from -overshoot on
    std::array<std::int32_t, 8> weights_{};
};

}  // namespace machine
