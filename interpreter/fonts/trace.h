// trace.h: the trace lines of the fonts of PCL 5 and PCL XL.
#pragma once

#include <cstdint>

#include "interpreter/runtime/debug/dbg.h"

// Levels of the trace mask of DBGPDI1FONTS.
constexpr std::uint32_t FONT_TRACE_INDEX = 0x1;   // all characters of a downloaded scalable font
constexpr std::uint32_t FONT_TRACE_IMAGES = 0x2;  // draws each rendered character as text
constexpr std::uint32_t FONT_TRACE_CHARACTERS = 0x4;
constexpr std::uint32_t FONT_TRACE_DOWNLOADS = 0x8;
constexpr std::uint32_t FONT_TRACE_TABLE = 0x40;
constexpr std::uint32_t FONT_TRACE_INSTANCES = 0x80;
constexpr std::uint32_t FONT_TRACE_TRANSLATION = 0x200;
constexpr std::uint32_t FONT_TRACE_DISCARDS = 0x400;
constexpr std::uint32_t FONT_TRACE_FAILURES = 0x80000000;

#define FONT_TRACE(level, ...) DBGprint(DBGPDI1FONTS, FONT_TRACE_##level, __VA_ARGS__)
#define FONT_IS_TRACED(level) ((DBGmask(DBGPDI1FONTS) & FONT_TRACE_##level) != 0)

// The two arguments of "%.*s" for the name of a font, an instance or a header.
#define FONT_NAME(record) int((record).name.size()), (record).name.data()
