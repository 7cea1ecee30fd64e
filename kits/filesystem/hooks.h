// hooks.h: what the file systems need of the platform, which defines these.
#pragma once

#include <cstdint>

#include "kits/kernel/kernel.h"

tx_semaphore *fskit_semaphore_create(const char *name, std::uint32_t count);
// Return the kernel's status.
tx_status fskit_semaphore_obtain(tx_semaphore *semaphore, std::uint32_t wait);
tx_status fskit_semaphore_release(tx_semaphore *semaphore);
void fskit_semaphore_delete(tx_semaphore *semaphore);

// Why the last call failed: an fskit_error.
void fskit_error_set(int code);
int fskit_error_get();

// The date and the time of day for new and changed entries, in the FAT format (times.h); both 0
// where there is no clock.
void fskit_date_and_time(std::uint16_t *date, std::uint16_t *time);
