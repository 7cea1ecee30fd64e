// sntp_clock.h: one client clock, and the packets that update it.
//
//    0  leap indicator [2 bits], version [3], mode [3]; stratum; poll; precision
//    4  root delay       8  root dispersion      12  reference identifier
//   16  reference time  24  originate time       32  receive time       40  transmit time
//
// A time has 32 bits of seconds and 32 of their fraction. With T1 and T4 the client's times of
// sending and receiving, and T2 and T3 the server's, offset = ((T2 - T1) + (T3 - T4)) / 2.
#pragma once

#include <array>

#include "common/base/bytes/byte_reader.h"
#include "common/network/sntp/sntp.h"

constexpr std::size_t sntp_packet_size = 48;
constexpr std::size_t sntp_originate_offset = 24;
constexpr std::size_t sntp_transmit_offset = 40;

struct sntp_clock {
    std::uint16_t ticks_per_second = 0;
    sntp_clock_function clock = nullptr;
    void (*update_notify)() = nullptr;

    bool synced = false;
    std::uint64_t transmit_time = 0;  // as in the last request
    // What the getters of sntp.h return.
    std::uint64_t epoch_ticks = 0;
    double epoch_time = 0;
    std::uint64_t last_update_ticks = 0;
    double last_update_time = 0;
    double offset = 0;
    double drift = 0;
};

// What the server's clock says, once `client` is synced.
double sntp_time_of(const sntp_clock &client);

// Returns the packet to send, and notes its transmit time in `client`.
std::array<std::uint8_t, sntp_packet_size> sntp_write_request(sntp_clock &client);
// Returns false, and changes nothing, unless the packet is a usable reply to the last request.
bool sntp_take_reply(sntp_clock &client, byte_span packet);
