// color_trace.h: prints what a colour conversion did.
#pragma once

#include <cstdint>

// Each pixel, and for several their average, minimum and maximum. Only while DBGCOLOR's warnings
// are on.
void csTraceConversion(int pixelCount, const std::uint8_t *source, std::int32_t sourceSpace,
                       const std::uint8_t *output, std::int32_t outputSpace);
