// boot_spi.h: the controller of the boot flash. The firmware sends and takes byte by byte.
#pragma once

#include <cstdint>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/devices/spi_device.h"

namespace machine {

class boot_spi : public device {
public:
    // Connects a chip to the first chip select. Null: there is none.
    void connect(spi_device *chip)
    {
        chip_ = chip;
        selected_ = nullptr;
    }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    // Carries out what the firmware has written to the FIFO.
    void take_entry(std::uint32_t entry);

    spi_device *chip_ = nullptr;
    spi_device *selected_ = nullptr;  // hears the bytes
    std::uint32_t control_ = 0;
    nanoseconds busy_until_{0};
    std::uint8_t received_ = 0;
};

}  // namespace machine
