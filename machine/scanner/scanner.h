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
    // At 1200 dpi. The sensor's 12 gaps skip a pair each.
    static constexpr unsigned sensor_dots = 10392;
    using row = std::span<const std::uint16_t, sensor_dots>;

    virtual ~scanner() = default;

    // What lies over the sensor now, under that one colour of light: 0 is none, 65535 the white
    // reference, in linear light. Dot 0 belongs to the first active pixel. The row is the scanner's
    // own and stays valid until the next call. One that hasn't changed costs nothing.
    virtual row look(lamp colour) = 0;

    virtual analog_front_end &converter() = 0;

    // Has `start` called when a motor begins a command that carries the line-sync start. One move
    // may have several such commands, of which the first counts.
    virtual void on_line_sync(std::function<void(scan_motor)> start) = 0;
};

}  // namespace machine
