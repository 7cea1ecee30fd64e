// dhcp_trace.h: tells in the log which DHCP messages pass over the module, and how long the printer
// takes to answer one. Nothing else shows why an address doesn't come.
#pragma once

#include "common/base/bytes/byte_reader.h"

void arvo_trace_sent(byte_span ethernet);
void arvo_trace_received(byte_span ethernet);
