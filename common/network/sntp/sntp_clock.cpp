/*
 * Does the arithmetic and the packet format for one clock, without sockets or locks; the caller
 * must serialise access. sntp_write_request() stores the transmit time that sntp_take_reply()
 * later demands back as the originate time. An accepted reply pairs a reading of the clock with
 * the server's time, and sntp_time_of() counts on from the latest such pair.
 */
#include "common/network/sntp/sntp_clock.h"

#include <cmath>

#include "common/base/bytes/byte_writer.h"

namespace {

constexpr std::uint8_t version_3 = 3 << 3;
constexpr std::uint8_t mode_mask = 7;
constexpr std::uint8_t mode_client = 3;
constexpr std::uint8_t mode_server = 4;
constexpr std::uint8_t own_stratum = 15;
constexpr std::uint8_t poll_exponent = 8;
constexpr double units_per_second = 0x1p32;

std::uint64_t read_timestamp(byte_reader &in)
{
    // Read in a statement of its own, because the order in which the operands of `|` are evaluated
    // is unspecified.
    std::uint64_t seconds = in.be32();
    return seconds << 32 | in.be32();
}

double timestamp_to_seconds(std::uint64_t timestamp)
{
    return static_cast<double>(timestamp) / units_per_second;
}

// The seconds wrap in 2036.
std::uint64_t seconds_to_timestamp(double seconds)
{
    // Without the fmod, a time from 2^32 seconds on wouldn't fit the 64 bits. 2^32 + 5 seconds
    // becomes 5.
    return static_cast<std::uint64_t>(std::fmod(seconds, units_per_second) * units_per_second);
}

double seconds_between(const sntp_clock &client, std::uint64_t from_ticks, std::uint64_t to_ticks)
{
    // The difference is unsigned, so `to_ticks` must not be the earlier reading. From 500 to 1900
    // at 100 ticks per second is 14 seconds.
    return static_cast<double>(to_ticks - from_ticks) / client.ticks_per_second;
}

double time_at(const sntp_clock &client, std::uint64_t ticks)
{
    return client.last_update_time + seconds_between(client, client.last_update_ticks, ticks);
}

}  // namespace

double sntp_time_of(const sntp_clock &client)
{
    return time_at(client, client.clock());
}

std::array<std::uint8_t, sntp_packet_size> sntp_write_request(sntp_clock &client)
{
    // An unsynced clock has no time to send. It sends 0, and the reply must then echo 0.
    client.transmit_time = client.synced ? seconds_to_timestamp(sntp_time_of(client)) : 0;
    std::array<std::uint8_t, sntp_packet_size> request;
    byte_writer out{request};
    out.u8(version_3 | mode_client);
    out.u8(own_stratum);
    out.u8(poll_exponent);
    // Three bytes are written so far, so this fills 37, and the transmit time begins at byte 40.
    out.fill(sntp_transmit_offset - out.size());
    out.be32(static_cast<std::uint32_t>(client.transmit_time >> 32));
    out.be32(static_cast<std::uint32_t>(client.transmit_time));
    return request;
}

bool sntp_take_reply(sntp_clock &client, byte_span packet)
{
    byte_reader in{packet};
    bool is_from_server = (in.u8() & mode_mask) == mode_server;
    bool knows_time = in.u8() != 0;  // stratum 0 is a refusal
    in.skip(sntp_originate_offset - in.position());
    std::uint64_t originate = read_timestamp(in);
    double received = timestamp_to_seconds(read_timestamp(in));
    double transmitted = timestamp_to_seconds(read_timestamp(in));
    // One check after all the reads covers a packet that was too short. Nothing in `client` has
    // changed up to here.
    if (in.failed() || !is_from_server || !knows_time || transmitted == 0 ||
        originate != client.transmit_time)
        return false;

    std::uint64_t ticks = client.clock();
    if (client.synced) {
        // Must come before the last update is replaced, since time_at() counts from it. If the
        // clock counted 14 seconds while the server counted 15, and the packets took no time, this
        // is (15 - 14 + 15 - 14) / 2 = 1.
        client.offset =
            (received - timestamp_to_seconds(originate) + transmitted - time_at(client, ticks)) / 2;
    } else {
        client.synced = true;
        client.epoch_ticks = ticks;
        client.epoch_time = transmitted;
        client.offset = 0;
    }
    client.drift =
        transmitted - client.epoch_time - seconds_between(client, client.epoch_ticks, ticks);
    client.last_update_ticks = ticks;
    client.last_update_time = transmitted;
    return true;
}
