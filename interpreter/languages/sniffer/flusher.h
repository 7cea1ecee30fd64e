// flusher.h: the node that throws input away.
//
// It gets what a job left behind, under the name of that job's pipeline, and drops everything up to
// the universal exit language or the language's own end. Under the name SNIFFED_TO it drops one
// byte: no language has consumed anything of that channel.
#pragma once

#include <cstdint>

struct STnode;

// What ends the dropped input. A universal exit language does in all modes but the first.
enum flushMode : int {
    FLUSH_ONE_BYTE,
    FLUSH_PCL,  // also a reset (ESC E)
    FLUSH_PS,   // also an end-of-transmission character
    FLUSH_EOJ,  // nothing else
};

// The name of the jobs that the sniffer requests.
constexpr const char *SNIFFED_TO = "sniffed to";

int flusherInstall();  // 0, or 1 when memory is lacking

// Drops input up to and with the end mark of any mode but FLUSH_ONE_BYTE. Returns NODE_EOJ_NORMAL,
// or the event that ended the input. The time-out is in milliseconds.
int flusherOnline(STnode *node, std::uint32_t timeout, flushMode mode);
