// i2c.h: the I2C bus, for the memories on it.
//
// Transfers wait for the bus and return the number of bytes, or -1 when the device didn't answer or
// the bus is stuck. Up to 4 bytes move in a busy wait; with more, other threads run meanwhile.
#pragma once

#include <cstdint>

struct i2c_handle_t;

struct i2c_info_t {
    std::uint32_t device_address;  // with the read/write bit, as 0xA0
    std::uint32_t address_size;  // of an address in the memory: 2 bytes, or else 1 byte with three
                                 // more bits in the device address
};

void i2cInit();

// Return 0; opening returns -1 when memory is short.
int i2c_open(std::uint32_t device_address, std::uint32_t address_size, i2c_handle_t **handle);
int i2c_close(i2c_handle_t *i2c);
void i2c_get_info(const i2c_handle_t *Handle, i2c_info_t *info);

// Read from an address of the memory, or from where the last transfer ended. More than 4 bytes need
// a buffer that begins at a cache line and has whole lines to itself.
int i2c_read_addr(i2c_handle_t *i2c, void *Dest, std::uint64_t address, std::uint32_t length);
int i2c_read(i2c_handle_t *i2c, void *Dest, std::uint32_t length);

// Write within one page of the memory, and wait until it has stored the bytes. i2c_write() sends no
// address: the memory takes the first bytes as one.
int i2c_write_addr(i2c_handle_t *i2c, const void *Src, std::uint64_t address, std::uint32_t length);
int i2c_write(i2c_handle_t *i2c, const void *Src, std::uint32_t length);
