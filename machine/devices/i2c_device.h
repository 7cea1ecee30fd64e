// i2c_device.h: what a device on the I2C bus does when the master talks to it.
#pragma once

#include <cstdint>

namespace machine {

class i2c_device {
public:
    virtual ~i2c_device() = default;
    // Whether the address is one of the device's.
    virtual bool has(unsigned address) const = 0;
    // The master begins to write, or to read. Whether the device acknowledges its address now.
    virtual bool start(unsigned address, bool reading) = 0;
    // Whether the device acknowledges the byte.
    virtual bool write(std::uint8_t byte) = 0;
    virtual std::uint8_t read() = 0;
    virtual void stop() = 0;
};

}  // namespace machine
