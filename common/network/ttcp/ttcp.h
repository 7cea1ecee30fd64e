// ttcp.h: the throughput test. The printer sends or receives a stream, to or from a peer that runs
// ttcp (for TCP, netcat does too), and prints the rate on the console.
#pragma once

// Starts the test's thread, and registers the command "ttcp" and the ACL command 0x1001.
void ttcp_init();
