// transport.h: the byte stream under a connection: TCP, TLS over TCP, or a USB channel.
//
// One thread may receive while another sends.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "common/system/pipes/host_patience.h"

class socket_transport;

class transport {
public:
    static constexpr int timed_out = 0;
    static constexpr int ended = -1;

    virtual ~transport() = default;

    // Counts how long the server waits for the client.
    virtual host_wait &host() = 0;

    // Returns the number of bytes as soon as there are any, `timed_out` or `ended`.
    virtual int receive(std::span<char> buffer, std::uint32_t timeout_ticks) = 0;
    // Returns false when the client has gone or was waited for too long, or when memory is short.
    virtual bool send(std::string_view data) = 0;
    // Ends the stream in order, so that the client gets what was sent; ignores further input.
    virtual void finish() = 0;

    // The TCP connection underneath; null for USB.
    virtual socket_transport *socket() = 0;
    virtual bool is_secure() const { return false; }
};
