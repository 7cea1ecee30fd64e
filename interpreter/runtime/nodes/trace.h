// trace.h: the trace levels of the nodes and of the state manager.
#pragma once

#include <cstdint>

// In the mask of DBGNODES.
constexpr std::uint32_t NODE_TRACE_CALLS = 0x10;
constexpr std::uint32_t NODE_TRACE_LIFE = 0x40;
constexpr std::uint32_t NODE_TRACE_EVENTS = 0x80;

// In the mask of DBGSTATEMANAGER.
constexpr std::uint32_t ST_TRACE_STACK = 0x2;
constexpr std::uint32_t ST_TRACE_RESPONSES = 0x4;
constexpr std::uint32_t ST_TRACE_HANDLED = 0x8;
constexpr std::uint32_t ST_TRACE_STEPS = 0x10;
constexpr std::uint32_t ST_TRACE_JOBS = 0x40;
constexpr std::uint32_t ST_TRACE_STARTED = 0x80;
constexpr std::uint32_t ST_TRACE_PAGES = 0x100;  // also trays, covers, jams and the start
constexpr std::uint32_t ST_TRACE_ONLINE = 0x400;
constexpr std::uint32_t ST_TRACE_ENGINE = 0x2000;
