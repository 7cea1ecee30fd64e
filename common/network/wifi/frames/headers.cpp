#include "common/network/wifi/frames/headers.h"

#include <algorithm>

namespace {

// What a header with quality of service ends with: the QoS control, and with the flag "order" the
// HT control (4 bytes) behind it.
std::size_t qos_part_length(std::uint8_t flags)
{
    return flags & WIFI_ORDER ? 6 : 2;
}

}  // namespace

wifi_address wifi_read_address(byte_reader &in)
{
    wifi_address address{};
    std::ranges::copy(in.bytes(address.size()), address.begin());
    return address;
}

std::size_t wifi_header_length(std::uint8_t kind, std::uint8_t flags)
{
    constexpr std::uint8_t both_ways = WIFI_TO_DS | WIFI_FROM_DS;
    constexpr std::uint8_t cts_or_ack = 0xC0, cts_or_ack_mask = 0xE0;  // they name no transmitter
    const std::uint8_t type = kind & WIFI_TYPE_MASK;
    if (type == WIFI_TYPE_CONTROL)
        return (kind & cts_or_ack_mask) == cts_or_ack ? 10 : 16;
    if (type != WIFI_TYPE_DATA)
        return 24;
    std::size_t length = (flags & both_ways) == both_ways ? 30 : 24;
    if (kind & WIFI_DATA_WITH_QOS)
        length += qos_part_length(flags);
    return length;
}

std::optional<wifi_header> wifi_read_header(byte_span frame)
{
    constexpr std::uint8_t without_version = 0xFC;
    byte_reader in{frame};
    wifi_header header{.kind = static_cast<std::uint8_t>(in.u8() & without_version),
                       .flags = in.u8()};
    header.length = wifi_header_length(header.kind, header.flags);
    if (in.failed() || frame.size() < header.length ||
        (header.is_control() && header.kind != WIFI_PS_POLL))
        return std::nullopt;
    in.skip(2);
    header.receiver = wifi_read_address(in);
    header.transmitter = wifi_read_address(in);
    if (header.is_control())
        return header;
    header.third = wifi_read_address(in);
    header.sequence_control = in.le16();
    if (header.is_qos()) {
        std::uint8_t control = frame[header.length - qos_part_length(header.flags)];
        header.tid = control & 7;
        header.is_amsdu = control & 0x80;
    }
    return header;
}

unsigned wifi_channel_to_frequency(unsigned channel)
{
    if (channel < 1 || channel > wifi_last_channel)
        return 0;
    // The last one lies further from its neighbour than the others.
    return channel == wifi_last_channel ? 2484 : 2407 + 5 * channel;
}
