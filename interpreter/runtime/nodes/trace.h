// trace.h: the trace levels of the nodes, the jobs and the state manager.
#pragma once

#include <cstdint>

// Bits of the trace mask of DBGNODES.
constexpr std::uint32_t NODE_TRACE_CALLS = 0x10;   // calls of tasks, and lists of all nodes
constexpr std::uint32_t NODE_TRACE_LIFE = 0x40;    // creation, changes of status, deletion
constexpr std::uint32_t NODE_TRACE_EVENTS = 0x80;  // what nodes receive and send

// Bits of the trace mask of DBGJOBS.
constexpr std::uint32_t JOB_TRACE_QUEUE = 0x4;      // the sides that are queued and printed
constexpr std::uint32_t JOB_TRACE_DETAILS = 0x8;    // channels, drivers and the end of printing
constexpr std::uint32_t JOB_TRACE_REQUESTS = 0x10;  // names that are given to a request
constexpr std::uint32_t JOB_TRACE_LIFE = 0x40;      // creation, request, start, end and deletion
constexpr std::uint32_t JOB_TRACE_KEPT = 0x80;      // permanent jobs, which aren't deleted

// Bits of the trace mask of DBGSTATEMANAGER.
constexpr std::uint32_t ST_TRACE_STACK = 0x2;      // the stack of the events that wait for nodes
constexpr std::uint32_t ST_TRACE_RESPONSES = 0x4;  // the same events, with the nodes' names
constexpr std::uint32_t ST_TRACE_HANDLED = 0x8;    // events that have been dealt with
constexpr std::uint32_t ST_TRACE_STEPS = 0x10;     // events that come, and the search for a job
constexpr std::uint32_t ST_TRACE_JOBS = 0x40;      // requests and starts of jobs
constexpr std::uint32_t ST_TRACE_STARTED = 0x80;   // the end of STARTUP
constexpr std::uint32_t ST_TRACE_PAGES = 0x100;    // also trays, covers, jams and the start
constexpr std::uint32_t ST_TRACE_ONLINE = 0x400;   // questions whether a node is online
constexpr std::uint32_t ST_TRACE_ENGINE = 0x2000;  // other engine events, and the page counter
