// jpeg_quality.h: how good the JPEG pages of a scan are, whoever gets them.
#pragma once

#include <cstdint>

constexpr std::uint8_t scan_jpeg_quality = 80;  // of 100
