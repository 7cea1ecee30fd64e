// trace.h: the levels at which channels trace, in the mask of DBGIO.
#pragma once

#include <cstdint>

constexpr std::uint32_t IO_TRACE_DELIVERY = 0x1;
constexpr std::uint32_t IO_TRACE_CONSUME = 0x2;
constexpr std::uint32_t IO_TRACE_OMNIBUS = 0x8;  // the set-up of host_buffers.h
constexpr std::uint32_t IO_TRACE_LIFE = 0x10;
constexpr std::uint32_t IO_TRACE_OUTPUT = 0x100;
constexpr std::uint32_t IO_TRACE_CALLS = 0x200;
constexpr std::uint32_t IO_TRACE_SEARCH = 0x400;
constexpr std::uint32_t IO_TRACE_ECHO = 0x4000;
constexpr std::uint32_t IO_TRACE_OMNI = 0x8000;  // the buffers of omni.h
