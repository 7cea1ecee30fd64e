// trace.h: the bits of the trace mask of DBGMEMORY. Some print, others are options of the block
// allocator.
#pragma once

#include <cstdint>

constexpr std::uint32_t MEMORY_TRACE_RECLAIMERS = 0x1;  // reclaim cycles and what they free
constexpr std::uint32_t MEMORY_TRACE_SHORTAGE = 0x2;    // fonts that are freed, jobs that wait
constexpr std::uint32_t MEMORY_TRACE_START = 0x40;      // the same bit as PM_STRIPE
constexpr std::uint32_t MEMORY_TRACE_ABORTS = 0x8000;   // pages that are given up
constexpr std::uint32_t MEMORY_TRACE_SETUP = 0x100000;  // of the allocator, as the next three
constexpr std::uint32_t MEMORY_TRACE_MALLOC = 0x200000;
constexpr std::uint32_t MEMORY_TRACE_REALLOC = 0x400000;
constexpr std::uint32_t MEMORY_TRACE_FREE = 0x800000;
constexpr std::uint32_t MEMORY_TRACE_FAILURES = 0x10000000;

// The allocator's options, which it reads once, when it takes over the pool.
constexpr std::uint32_t PM_STRIPE = 0x40;         // new and free memory hold patterns
constexpr std::uint32_t PM_VERIFY = 0x80;         // each call checks the pattern of all free memory
constexpr std::uint32_t PM_CHKLEAK = 0x2000;      // list what is left at the end
constexpr std::uint32_t PM_STRIPEFREE = 0x10000;  // only free memory holds its pattern
constexpr std::uint32_t PM_CHKOVERRUN = 0x80000;  // a pattern follows each allocation
