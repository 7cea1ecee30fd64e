// calibrate_stand_in.cpp: does nothing, until the calibration is there.
#include "common/scan/calibration/calibrate.h"
#include "common/scan/support/scan_errors.h"

int calibrate(std::uint32_t, std::uint32_t, scan_cmode, bool, bool, bool)
{
    return SCANERR_NONE;  // scans go on uncorrected
}
