// spi_device.h: what a device on an SPI bus does when the master talks to it.
#pragma once

#include <cstdint>

namespace machine {

class spi_device {
public:
    virtual ~spi_device() = default;
    virtual void select() = 0;
    // Takes a frame and gives one, at the same time.
    virtual std::uint16_t exchange(std::uint16_t frame) = 0;
    virtual void deselect() = 0;
};

// What the master reads where nothing answers.
constexpr std::uint16_t spi_silence = 0xFFFF;

}  // namespace machine
