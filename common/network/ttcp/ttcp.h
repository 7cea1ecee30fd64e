// ttcp.h: the throughput test. The printer sends or receives a stream, to or from a peer that runs
// ttcp (for TCP, netcat does too), and prints the rate on the console.
#pragma once

#include <cstdint>

constexpr std::uint16_t acl_throughput_test = 0x1001;

// Starts the test's thread, and registers the command "ttcp" and the ACL command above.
void ttcp_init();
