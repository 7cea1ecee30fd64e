// trace.h: the levels of DBGDISPLAYLIST's trace mask. Some print, others change what is done.
#pragma once

#include <cstdint>

#include "interpreter/runtime/debug/dbg.h"

constexpr std::uint32_t DLTRACE_SCREEN_DATA = 0x1;
constexpr std::uint32_t DLTRACE_RECLAIM = 0x10;
constexpr std::uint32_t DLTRACE_DRIVER = 0x10;  // the choice of a job's driver: the same bit
constexpr std::uint32_t DLTRACE_ALWAYS_COMPLEX = 0x40;  // every band's list counts as too long
constexpr std::uint32_t DLTRACE_NEVER_COMPLEX = 0x80;   // none is
constexpr std::uint32_t DLTRACE_FILLS = 0x400;
constexpr std::uint32_t DLTRACE_OPTIMIZATION_STATISTICS = 0x8000;
constexpr std::uint32_t DLTRACE_NO_OPTIMIZATION = 0x10000;
constexpr std::uint32_t DLTRACE_BUILDER = 0x20000;
constexpr std::uint32_t DLTRACE_CREATED_SCREENS = 0x2000000;
constexpr std::uint32_t DLTRACE_COLOR_QUERIES = 0x4000000;

// When a page is complete, it is compressed as if memory were short.
constexpr std::uint32_t DLTRACE_FORCE_PATCH_COMPRESSION = 0x10000000;
constexpr std::uint32_t DLTRACE_FORCE_BAND_COMPRESSION = 0x20000000;

constexpr std::uint32_t DLTRACE_ERRORS = 0x80000000;

inline bool DLtracing(std::uint32_t levels)
{
    return (DBGmask(DBGDISPLAYLIST) & levels) != 0;
}

#define DLtrace(levels, ...) DBGprint(DBGDISPLAYLIST, levels, __VA_ARGS__)
#define DLwarn(...) DBGwarn(DBGDISPLAYLIST, __VA_ARGS__)
