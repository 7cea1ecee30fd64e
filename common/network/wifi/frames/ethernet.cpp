#include "common/network/wifi/frames/ethernet.h"

#include <algorithm>

namespace {

constexpr std::array<std::uint8_t, 6> bridge_tunnel{0xAA, 0xAA, 0x03, 0, 0, 0xF8};
constexpr std::uint16_t least_type = 0x0601;  // anything below is a length

// Types that travel behind `bridge_tunnel` instead of `snap`.
bool needs_bridge_tunnel(std::uint16_t type)
{
    constexpr std::uint16_t appletalk_arp = 0x80F3, ipx = 0x8137;
    return type == appletalk_arp || type == ipx;
}

wifi_msdu read_msdu(const wifi_address &destination, const wifi_address &source, byte_span payload,
                    std::uint16_t length)
{
    byte_reader in{payload};
    byte_span start = in.bytes(wifi_snap_header.size());
    std::uint16_t type = in.be16();
    bool has_type = !in.failed() &&
                    (std::ranges::equal(start, bridge_tunnel) ||
                     (std::ranges::equal(start, wifi_snap_header) && !needs_bridge_tunnel(type)));
    if (has_type)
        return {destination, source, type, in.rest()};
    return {destination, source, length, payload};
}

}  // namespace

void wifi_msdu::write(byte_writer &out) const
{
    out.bytes(destination);
    out.bytes(source);
    out.be16(type);
    out.bytes(body);
}

std::vector<wifi_msdu> wifi_read_amsdu(byte_span body, bool &is_whole)
{
    // An ordinary frame, where somebody has changed the bit that marks an aggregate: what a
    // stranger has written into its data would pass for frames.
    constexpr byte_span llc = byte_span{wifi_snap_header}.first<3>();
    if (body.size() >= llc.size() && std::ranges::equal(body.first(llc.size()), llc)) {
        is_whole = false;
        return {};
    }
    std::vector<wifi_msdu> found;
    byte_reader in{body};
    while (in.left() > 0) {
        std::size_t start = in.position();
        wifi_address destination = wifi_read_address(in), source = wifi_read_address(in);
        std::uint16_t length = in.be16();
        byte_span payload = in.bytes(length);
        if (in.failed())
            break;
        found.push_back(read_msdu(destination, source, payload, length));
        std::size_t size = in.position() - start;
        std::size_t padding = (4 - size % 4) % 4;  // behind all frames but the last
        in.skip(std::min(padding, in.left()));
    }
    is_whole = !in.failed();
    return found;
}

wifi_msdu wifi_read_802_3(byte_span frame)
{
    byte_reader in{frame};
    wifi_address destination = wifi_read_address(in), source = wifi_read_address(in);
    std::uint16_t length_or_type = in.be16();
    return read_msdu(destination, source, in.rest(), length_or_type);
}

std::vector<wifi_msdu> wifi_read_data(const wifi_header &header, byte_span body)
{
    if (!header.is_amsdu)
        return {read_msdu(header.destination(), header.source(), body,
                          static_cast<std::uint16_t>(body.size()))};
    bool is_whole;
    std::vector<wifi_msdu> found = wifi_read_amsdu(body, is_whole);
    return is_whole ? found : std::vector<wifi_msdu>{};
}

void wifi_write_data(byte_writer &out, byte_span ethernet, const wifi_data_options &options)
{
    byte_reader in{ethernet};
    byte_span destination = in.bytes(6), source = in.bytes(6);
    std::uint16_t type = in.be16();
    bool is_station = options.way == WIFI_TO_DS;
    out.u8(options.with_qos ? WIFI_QOS_DATA : WIFI_DATA);
    out.u8(options.way);
    out.le16(0);  // duration
    out.bytes(is_station ? byte_span{options.bssid} : destination);
    out.bytes(is_station ? source : byte_span{options.bssid});
    out.bytes(is_station ? destination : source);
    out.le16(0);  // sequence number
    if (options.with_qos)
        out.le16(options.priority & 7);
    out.fill(options.iv_room);
    if (type >= least_type) {
        out.bytes(needs_bridge_tunnel(type) ? bridge_tunnel : wifi_snap_header);
        out.be16(type);
    }
    out.bytes(in.rest());
}

std::uint16_t wifi_ethernet_type(byte_span ethernet)
{
    byte_reader in{ethernet};
    in.skip(12);
    return in.be16();
}
