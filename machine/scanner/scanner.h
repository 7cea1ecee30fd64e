// scanner.h: what the image sensor sees of the scanning mechanism. The mechanism itself is in
// scan_mechanism.h; a test of the pixel blocks may put a picture of its own in its place.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "machine/devices/analog_front_end.h"

namespace machine {

enum class scan_motor { flatbed, feeder };

class scanner {
public:
    // Dots of 1/1200 inch, over the whole width. The sensor has no pixels for all of them: its
    // chips leave 12 gaps of two dots.
    static constexpr unsigned sensor_dots = 10392;
    using row = std::span<const std::uint16_t, sensor_dots>;

    virtual ~scanner() = default;

    // What lies over the sensor now, under that one colour of light: 0 is none, 65535 the white
    // reference, in linear light. Dot 0 belongs to the first active pixel. The row is the scanner's
    // own and stays valid until the next call. One that hasn't changed costs nothing.
    virtual row look(lamp colour) = 0;

    // Digitises what the sensor sees, with the gain and offset that the firmware has chosen.
    virtual analog_front_end &converter() = 0;

    // Has `start` called when a motor begins a command that carries the line-sync start. One move
    // may have several such commands, of which the first counts.
    virtual void on_line_sync(std::function<void(scan_motor)> start) = 0;
};

}  // namespace machine
