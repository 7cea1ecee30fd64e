// scan_parts.h: the parts of the scanner that the scan task starts, and what it asks of them.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/support/scan_errors.h"

// In the order of their start. One that fails has recorded the scanner's hardware error.
std::span<SCANERR (*const)()> scan_parts();

inline SCANERR scan_parts_ioctl(int, int, void *)
{
    return SCANERR_NOT_IMPLEMENTED;
}
inline SCANERR scan_parts_poll()
{
    return SCANERR_NONE;
}
inline void scan_parts_mech_status(std::int8_t) {}
inline void scan_parts_scanning(bool) {}
