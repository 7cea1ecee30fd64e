// image_sensor.h: the contact image sensor, with its LEDs and the faults of its pixels.
//
//     charge = min(light * reflectance * sensitivity * full_scale, 17500) + dark
//     sample = gain * charge + offset + noise
//
// The gain and the offset are the analog front end's. Each sensor has other faults: they are drawn
// when the first line is read. Of its 13 chips, each lies 1/600 inch to the right of where its
// neighbour ends.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "machine/scanner/scanner.h"

namespace machine {

class image_sensor {
public:
    // How many dots of 1/1200 inch are joined to a pixel.
    enum resolution : unsigned { dpi_300 = 4, dpi_600 = 2, dpi_1200 = 1 };

    static constexpr unsigned dark_pixels = 84;  // at the beginning of a line
    static constexpr float full_scale = 15000;   // what the white reference gives at full light
    static constexpr float dark_level = 150;
    static constexpr float led_strength[] = {1.25f, 0.95f, 0.75f};  // by lamp

    explicit image_sensor(scanner &source);
    ~image_sensor();

    // Whether the front end is ready for the lines of a colour scan.
    bool acquires_color() const { return scanner_.converter().acquires_color(); }
    // The `width` samples of one line, with its dark pixels. The LED is lit for the share `lit` of
    // the line's length. The result is valid until the next call.
    std::span<const std::uint16_t> read_line(lamp light, double lit, resolution pitch,
                                             unsigned width);

private:
    struct pixels;

    scanner &scanner_;
    std::unique_ptr<pixels> pixels_;
};

}  // namespace machine
