// bus.h: the devices in the address space outside RAM, and how a device reaches memory.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace machine {

// A block of 32-bit registers. Offsets are in bytes, from the block's base, and multiples of 4.
class device {
public:
    virtual ~device() = default;
    virtual std::uint32_t read(std::uint32_t offset) = 0;
    virtual void write(std::uint32_t offset, std::uint32_t value) = 0;
};

// Puts a device, or plain bytes, at an address. Both must outlive the board.
void attach(std::uint32_t base, std::uint32_t size, device &block);
void attach_memory(std::uint32_t base, std::span<std::byte> bytes);
void attach_read_only_memory(std::uint32_t base, std::span<const std::byte> bytes);

// An access by the core, of 1, 2 or 4 bytes. Where nothing answers it is a data abort. A device's
// register is always written whole: a narrower `value` has zeros above it.
std::uint32_t read_bus(std::uint32_t address, unsigned bytes);
void write_bus(std::uint32_t address, std::uint32_t value, unsigned bytes);

// An access by a device that moves data on its own, to memory or to what answers on the bus. It
// takes the core no time. Where nothing answers the result is empty, or false. That is a fault of
// the driver, and is reported with the device's name.
std::optional<std::uint32_t> device_read(const char *device_name, std::uint32_t address,
                                         unsigned bytes);
bool device_write(const char *device_name, std::uint32_t address, std::uint32_t value,
                  unsigned bytes);

// The memory that a device was told to work on, or an empty span when the address is wrong. That is
// a fault of the driver, and is reported with the device's name.
std::span<std::byte> device_memory(const char *device_name, std::uint32_t address,
                                   std::uint32_t size);

// Reports on the host's error output that the firmware misused a device.
void report_misuse(const char *device_name, const char *format, ...)
    __attribute__((format(printf, 2, 3)));
// How often that happened.
unsigned misuse_count();

}  // namespace machine
