// sniffer.h: the node that finds out which language a job is in.
//
// It reads the first bytes, asks every language for its opinion, requests a job for the winner and
// puts the bytes back.
#pragma once

#include <cstdint>

// Levels of the trace mask of DBGSNIFFER, for the sniffer and the flusher.
constexpr std::uint32_t SNIFFER_TRACE_ATTEMPTS = 0x4;
constexpr std::uint32_t SNIFFER_TRACE_BEST = 0x8;
constexpr std::uint32_t SNIFFER_TRACE_DECISION = 0x10;
constexpr std::uint32_t SNIFFER_TRACE_EVENTS = 0x40;
constexpr std::uint32_t SNIFFER_TRACE_INPUT = 0x80;

constexpr int SNIFF_LENGTH = 2500;  // the most bytes that a language is shown

// Also makes the sniffer the pipeline that jobs begin with, so it is installed last. Returns 0, or
// 1 when memory is lacking.
int installsniffer();

const char *snifferResultName(int result);  // of an STsniffResult, for traces
