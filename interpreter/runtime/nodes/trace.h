// trace.h: the trace levels of the nodes, of their jobs and of the state manager.
#pragma once

#include <cstdint>

// Bits of the trace mask of DBGNODES.
constexpr std::uint32_t NODE_TRACE_CALLS = 0x10;   // calls of tasks, and lists of all nodes
constexpr std::uint32_t NODE_TRACE_LIFE = 0x40;    // creation, changes of status, deletion
constexpr std::uint32_t NODE_TRACE_EVENTS = 0x80;  // what nodes receive and send

// Bits of the trace mask of DBGJOBS.
constexpr std::uint32_t JOB_TRACE_QUEUE = 0x4;      // what the page queue notes about a job's pages
constexpr std::uint32_t JOB_TRACE_DETAILS = 0x8;    // channels, output drivers, the end of printing
constexpr std::uint32_t JOB_TRACE_REQUESTS = 0x10;  // what each job is to run: name, pipeline
constexpr std::uint32_t JOB_TRACE_LIFE = 0x40;      // creation, language, start, end, deletion
constexpr std::uint32_t JOB_TRACE_KEPT = 0x80;      // permanent jobs that aren't deleted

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
