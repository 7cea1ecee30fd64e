// color_trace.h: prints what a colour conversion did.
#pragma once

#include <cstdint>

void csTraceConversion(int pixelCount, const std::uint8_t *source, std::int32_t sourceSpace,
                       const std::uint8_t *output, std::int32_t outputSpace);
