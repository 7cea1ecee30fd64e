// scan_hw_error.h: why the scanner is out of service. Any thread may ask.
#pragma once

#include <cstdint>

enum scan_hw_error : std::uint8_t {
    ScannerHWError_None = 0,
    ScannerHWError_NoHome = 1,  // no edge of the home sensor, or no mark
    ScannerHWError_Calibration = 5,
    ScannerHWError_MotorMoveProblem = 22,
    ScannerHWError_Unknown = 255,
};

scan_hw_error scan_get_hw_error();
void scan_set_hw_error(scan_hw_error code);
// Whether there is none.
bool scan_is_online();
