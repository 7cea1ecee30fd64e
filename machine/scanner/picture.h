// picture.h: a document: a picture from a file, and its size on paper.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "machine/devices/analog_front_end.h"

namespace machine {

class picture {
public:
    // Samples are sRGB, 8 bits, with 1 or 3 of them a pixel.
    picture(unsigned width, unsigned height, unsigned channels, std::vector<std::uint8_t> samples);

    unsigned width() const { return width_; }
    unsigned height() const { return height_; }

    double width_inches() const { return width_ / dots_per_inch_; }
    double height_inches() const { return height_ / dots_per_inch_; }
    // With 0, or when the picture would be wider than 9 inches, it gets the resolution at which it
    // just fits on an A4 sheet.
    void set_resolution(double dots_per_inch);
    double dots_per_inch() const { return dots_per_inch_; }

    // One colour's samples of a row, each `stride()` after the other. A grey picture has the same
    // for all colours.
    const std::uint8_t *row(unsigned y, lamp colour) const;
    unsigned stride() const { return channels_; }

private:
    unsigned width_, height_, channels_;
    std::vector<std::uint8_t> samples_;
    double dots_per_inch_ = 0;
};

// Reads a PNG, JPEG or PNM file. Returns null when that fails, and says why in `complaint`. For any
// host thread.
std::shared_ptr<const picture> read_picture(const std::string &file, std::string &complaint);

}  // namespace machine
