// scan_hw_error.h: why the scanner is out of service. Any thread may ask.
#pragma once

#include <cstdint>

enum scan_hw_error : std::uint8_t {
    ScannerHWError_None = 0,
    ScannerHWError_NoHome = 1,             // the start-up didn't find the black mark on the bed
    ScannerHWError_Calibration = 5,        // the start-up's calibration failed
    ScannerHWError_MotorMoveProblem = 22,  // no edge of the home sensor, or a motor that runs on
    ScannerHWError_Unknown = 255,          // the start-up failed for another reason
};

scan_hw_error scan_get_hw_error();
void scan_set_hw_error(scan_hw_error code);
// Whether there is no hardware error.
bool scan_is_online();
