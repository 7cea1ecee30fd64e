// scan_errors.h: what the scanner's functions return: 0, or what went wrong.
#pragma once

#include <cstdint>

enum SCANERR : std::int8_t {
    SCANERR_NONE = 0,
    SCANERR_OUT_OF_MEMORY = -1,
    SCANERR_CANCELLED = -2,
    SCANERR_NO_ENTRY = -3,
    SCANERR_ADF_JAM = -4,
    SCANERR_NO_CALIBRATION = -5,
    SCANERR_INVALID_PARAM = -6,
    SCANERR_HARDWARE = -7,
    SCANERR_QUEUE_FULL = -8,
    SCANERR_BUSY = -10,
    SCANERR_NOT_IMPLEMENTED = -13,
    SCANERR_NOT_PERMITTED = -14,
    SCANERR_REGISTERED = -15,  // something else holds the place
    SCANERR_ADF_EMPTY = -16,
    SCANERR_TIMEDOUT = -17,
    SCANERR_ADF_COVER_OPEN = -18,
};
