// scan_end.h: how a scan job ended.
#pragma once

#include <cstdint>

enum class scan_end : std::uint8_t {
    completed,
    cancelled,  // by the module or by anybody else
    refused,    // the scanner was busy, too many jobs wait, or the printer is being switched off
    failed,     // scanner, settings or memory
};
