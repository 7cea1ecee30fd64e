#include "common/network/wifi/frames/headers.h"

#include <algorithm>

namespace {

wifi_address read_address(byte_reader &in)
{
    wifi_address address{};
    std::ranges::copy(in.bytes(address.size()), address.begin());
    return address;
}

}  // namespace

std::size_t wifi_header_length(std::uint8_t kind, std::uint8_t flags)
{
    constexpr std::uint8_t both_ways = WIFI_TO_DS | WIFI_FROM_DS;
    if ((kind & 0x0C) == 0x04)
        return (kind & 0xE0) == 0xC0 ? 10 : 16;
    if ((kind & 0x0C) != 0x08)
        return 24;
    std::size_t length = (flags & both_ways) == both_ways ? 30 : 24;
    if ((kind & 0x8C) == 0x88)
        length += flags & WIFI_ORDER ? 6 : 2;
    return length;
}

std::optional<wifi_header> wifi_read_header(byte_span frame)
{
    byte_reader in{frame};
    wifi_header header{.kind = static_cast<std::uint8_t>(in.u8() & 0xFC), .flags = in.u8()};
    header.length = wifi_header_length(header.kind, header.flags);
    bool is_control = (header.kind & 0x0C) == 0x04;
    if (in.failed() || frame.size() < header.length || (is_control && header.kind != WIFI_PS_POLL))
        return std::nullopt;
    in.skip(2);
    header.receiver = read_address(in);
    header.transmitter = read_address(in);
    if (is_control)
        return header;
    header.third = read_address(in);
    header.sequence_control = in.le16();
    if (header.is_qos()) {
        std::uint8_t control = frame[header.length - (header.flags & WIFI_ORDER ? 6 : 2)];
        header.tid = control & 7;
        header.is_amsdu = control & 0x80;
    }
    return header;
}

unsigned wifi_channel_to_frequency(unsigned channel)
{
    if (channel > 14)
        return 0;
    return channel == 14 ? 2484 : 2407 + 5 * channel;
}

unsigned wifi_frequency_to_channel(unsigned frequency)
{
    if (frequency >= 2482 && frequency <= 2486)
        return 14;
    return frequency >= 2410 && frequency <= 2474 ? (frequency - 2405) / 5 : 0;
}
