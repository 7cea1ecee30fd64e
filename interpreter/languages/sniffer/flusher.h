// flusher.h: the node that throws input away.
//
// It gets what a job left behind, under the name of that job's pipeline, and drops everything up to
// the universal exit language or the language's own end. Under the name SNIFFED_TO it drops one
// byte: no language has consumed anything of that channel.
#pragma once

#include <cstdint>

struct STnode;

enum flushMode : int { FLUSH_ONE_BYTE, FLUSH_PCL, FLUSH_PS, FLUSH_EOJ };

// The name of the jobs that the sniffer requests.
constexpr const char *SNIFFED_TO = "sniffed to";

int flusherInstall();

// Drops input up to and with the mode's end mark: NODE_EOJ_NORMAL, or the event that ended the
// input.
int flusherOnline(STnode *node, std::uint32_t timeout, flushMode mode);
