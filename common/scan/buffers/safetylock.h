// safetylock.h: a lock that any thread may release, and that interrupt handlers may try.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"
#include "kits/kernel/kernel.h"

constexpr std::uint32_t SAFETY_LOCK_COOKIE = 0x4EFD469D;

struct safetylock {
    std::uint32_t cookie = 0;
    tx_semaphore free;
};

void safetylock_init(safetylock &lock);
void safetylock_destroy(safetylock &lock);

void safetylock_lock(safetylock &lock);
// Return 0 when the lock was taken, else SCANERR_BUSY or SCANERR_TIMEDOUT.
SCANERR safetylock_trylock(safetylock &lock);
SCANERR safetylock_timedlock(safetylock &lock, std::uint32_t timeout_usec);
void safetylock_unlock(safetylock &lock);

// Takes the lock when nobody has it. Finding it taken is a programming error.
class safetylock_sole_guard {
public:
    explicit safetylock_sole_guard(safetylock &lock);
    ~safetylock_sole_guard() { safetylock_unlock(lock_); }
    safetylock_sole_guard(const safetylock_sole_guard &) = delete;
    safetylock_sole_guard &operator=(const safetylock_sole_guard &) = delete;

private:
    safetylock &lock_;
};
