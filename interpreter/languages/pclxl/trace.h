// trace.h: the trace levels of PCL XL.
#pragma once

#include <cstdint>

// Bits of the trace mask of DBGPCLXL. The device interface (graphics/pattern) traces its patterns
// with 0x4, and its dither tables with 0x100 too.
constexpr std::uint32_t XL_TRACE_PARSER = 0x2;
constexpr std::uint32_t XL_TRACE_SCAN_LINES = 0x8;
constexpr std::uint32_t XL_TRACE_STATE = 0x40;
constexpr std::uint32_t XL_TRACE_REPLIES = 0x100;
