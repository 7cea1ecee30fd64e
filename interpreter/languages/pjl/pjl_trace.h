// pjl_trace.h: the trace lines of PJL.
#pragma once

#include "interpreter/runtime/debug/dbg.h"

constexpr std::uint32_t PJL_TRACE_STEPS = 0x1;
constexpr std::uint32_t PJL_TRACE_EVENTS = 0x2;

#define PJLtrace(...) DBGprint(DBGPJL, PJL_TRACE_STEPS, __VA_ARGS__)
