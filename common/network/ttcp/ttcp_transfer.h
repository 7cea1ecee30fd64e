// ttcp_transfer.h: one run of the throughput test.
#pragma once

#include <cstdint>

enum class ttcp_kind : std::uint16_t { tcp_receive, tcp_transmit, udp_receive, udp_transmit };

struct ttcp_options {
    ttcp_kind kind;
    std::uint16_t port;
    std::uint32_t buffer_count;   // to transmit
    std::uint32_t buffer_length;  // in bytes
    std::uint32_t remote_addr;    // to transmit to, in network byte order
};

// Runs in the caller's thread. Returns 0, 1 after a reported failure, or -1 for an unknown kind.
int ttcp_run(const ttcp_options &options);
