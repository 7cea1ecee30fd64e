// eeprom.h: the serial EEPROM as one array of bytes.
//
// Any thread may read and write; transfers wait for each other. eeprom_read() and eeprom_write()
// return the number of bytes, or a negative value when the memory doesn't answer or the range isn't
// within it. The others return 0; only eeprom_open() can fail.
#pragma once

#include <cstdint>

#include "common/devices/config/memory_device.h"

struct eeprom_handle_t;

void eeprom_init();

// There is one EEPROM, whatever `device` says. Returns -1 when memory is short.
int eeprom_open(memory_device_id_t device, eeprom_handle_t **handle);
int eeprom_close(eeprom_handle_t *Handle);

// More than 4 bytes need a buffer that begins at a cache line and has whole lines to itself.
int eeprom_read(eeprom_handle_t *Handle, void *destination, std::uint64_t address,
                std::uint32_t length);
// Writes only the bytes that change, to reduce wear.
int eeprom_write(eeprom_handle_t *Handle, const void *source, std::uint64_t address,
                 std::uint32_t length);

int eeprom_report(const eeprom_handle_t *Handle, memory_device_report_t *report);
// An EEPROM needs no erase: does nothing.
int eeprom_erase(eeprom_handle_t *Handle, std::uint32_t block);
