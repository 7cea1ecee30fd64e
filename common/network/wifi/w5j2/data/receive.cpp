// receive.cpp: transfers from the data port. Each begins with a descriptor:
//
//     interface's type (1) | its number (1), bits 0 to 3 | frame's length (2) | frame's offset (2)
//         | a wlan_packet_type (2) | sequence number (2) | priority (1) | rate (1) | 0 (2)
//         | a set of wlan_rate_flag (1) | 0
#include <algorithm>

#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

constexpr std::size_t longest_aggregate = 4096, longest_frame = 2048, longest_forwarded = 1514;
constexpr std::size_t too_many_queued = 1024;  // frames of the printer's own network

// Bits of dlan_priv_rec::uap_pkt_fwd_flags: frames that don't go from one station of the printer's
// own network to others.
constexpr std::uint8_t drop_group_frames = 0x02, drop_frames_for_stations = 0x04;

struct rx_descriptor {
    std::uint8_t if_type, if_number;
    std::uint16_t length, offset, packet_type, sequence;
    std::uint8_t priority, rate, rate_flags;
};

std::optional<rx_descriptor> read_descriptor(byte_span transfer)
{
    byte_reader in{transfer};
    rx_descriptor descriptor{.if_type = in.u8(),
                             .if_number = static_cast<std::uint8_t>(in.u8() & 0x0F),
                             .length = in.le16(),
                             .offset = in.le16(),
                             .packet_type = in.le16(),
                             .sequence = in.le16(),
                             .priority = in.u8(),
                             .rate = in.u8()};
    in.skip(2);
    descriptor.rate_flags = in.u8();
    std::size_t end = std::size_t{descriptor.offset} + descriptor.length;
    if (in.failed() || end > transfer.size())
        return std::nullopt;
    return descriptor;
}

// The addresses in an Ethernet frame.
constexpr std::size_t receiver_at = 0, sender_at = 6;

wifi_address address_at(byte_span frame, std::size_t at)
{
    wifi_address address{};
    byte_reader in{frame};
    in.skip(at);
    std::ranges::copy(in.bytes(address.size()), address.begin());
    return address;
}

// --- the printer's own network, when the module leaves the forwarding to the printer

void send_copy(dlan_priv_rec &priv, byte_span ethernet)
{
    dlan_buffer copy = wlan_alloc_buffer(ethernet.size(), dlan_tx_headroom, DLAN_DATA);
    copy->if_index = priv.if_index;
    std::ranges::copy(ethernet, copy->data().begin());
    wlan_wmm_enqueue(std::move(copy));
    if (wlan_wmm_count(priv) > too_many_queued)
        wlan_wmm_shed_one(priv);
}

// Returns whether the printer itself gets the frame.
bool wlan_uap_forward_rx(dlan_priv_rec &priv, byte_span ethernet)
{
    std::uint8_t flags = priv.uap_pkt_fwd_flags;
    if (priv.is_station() || flags == 0 || !priv.link_up || ethernet.size() > longest_forwarded)
        return true;
    wifi_address to = address_at(ethernet, receiver_at);
    bool is_group = wifi_is_group(to);
    if (!is_group && !wlan_peer_find(priv, to))
        return true;
    if (!(flags & (is_group ? drop_group_frames : drop_frames_for_stations)))
        send_copy(priv, ethernet);
    return is_group;
}

// Passes on the kinds of frames that somebody has asked for. The payload is
//
//     length of the body (2) | 802.11 header with four addresses (30) | body
void forward_management_frame(dlan_priv_rec &priv, byte_span payload)
{
    constexpr std::size_t header_size = 30;
    byte_reader in{payload};
    byte_span frame = in.bytes(in.le16() + header_size);
    if (frame.empty() || (frame[0] & WIFI_TYPE_MASK) != WIFI_TYPE_MANAGEMENT)
        return;
    unsigned subtype = frame[0] >> 4;
    if (!(priv.mgmt_frame_fwd_mask >> subtype & 1))
        return;
    std::vector<std::uint8_t> event(4 + frame.size());
    byte_writer out{event};
    out.le32(DLAN_EVENT_MGMT_FRAME);
    out.bytes(frame);
    wlan_raise_os_event(priv, DLAN_EVENT_MGMT_FRAME, event);
}

// --- frames for the printer

void deliver(dlan_priv_rec &priv, const wifi_msdu &msdu)
{
    std::uint8_t ethernet[longest_frame];
    byte_writer out{ethernet};
    msdu.write(out);
    if (!out.failed() && wlan_uap_forward_rx(priv, out.written()))
        wosl_receive_frame(priv, out.written());
}

void wlan_amsdu_split_rx(dlan_priv_rec &priv, byte_span aggregate)
{
    if (aggregate.size() > longest_aggregate)
        return;
    bool is_whole;  // unused: the frames before a malformed one are delivered too
    for (const wifi_msdu &msdu : wifi_read_amsdu(aggregate, is_whole))
        deliver(priv, msdu);
}

// Frames of a session of block acknowledgement may have overtaken each other.
void receive_in_order(dlan_priv_rec &priv, const rx_descriptor &descriptor, dlan_buffer frame)
{
    bool is_request = descriptor.packet_type == WLAN_PACKET_BLOCK_ACK_REQUEST;
    wifi_address source = priv.is_station() && priv.net_mode == WLAN_INFRASTRUCTURE
                              ? priv.joined_bss.bssid
                              : address_at(frame->data(), sender_at);
    // An access point has other sequence numbers for frames that go to a group.
    bool may_be_in_session =
        is_request || !priv.is_station() || address_at(frame->data(), receiver_at) == priv.mac_addr;
    wlan_tx_peer *peer = wlan_wmm_find_peer(priv, source);
    if (peer && may_be_in_session && !is_request && descriptor.priority < wlan_tids)
        peer->last_received[descriptor.priority] = descriptor.sequence;
    wlan_ba_rx_session *session =
        may_be_in_session ? wlan_rx_reorder_find(priv, descriptor.priority, source) : nullptr;
    if (session)
        wlan_rx_reorder_packet(priv, *session, descriptor.sequence,
                               is_request ? nullptr : std::move(frame));
    else if (!is_request)
        wlan_deliver_rx(priv, frame->data());
}

}  // namespace

void wlan_deliver_rx(dlan_priv_rec &priv, byte_span frame)
{
    deliver(priv, wifi_read_802_3(frame));
}

void wlan_dispatch_rx(dlan_buffer transfer)
{
    std::optional<rx_descriptor> descriptor = read_descriptor(transfer->data());
    if (!descriptor)
        return;
    dlan_priv_rec *found = wlan_find_priv_by_bss(descriptor->if_number, descriptor->if_type);
    dlan_priv_rec &priv = found ? *found : dlan_station();
    transfer->pull(descriptor->offset);
    transfer->length = descriptor->length;
    priv.rx_rate = descriptor->rate;
    priv.rx_rate_flags = descriptor->rate_flags;

    switch (descriptor->packet_type) {
    case WLAN_PACKET_DEBUG:
        break;
    case WLAN_PACKET_MANAGEMENT:
        if (!priv.is_station())
            forward_management_frame(priv, transfer->data());
        break;
    case WLAN_PACKET_AMSDU:
        wlan_amsdu_split_rx(priv, transfer->data());
        break;
    default:
        if (transfer->length >= wifi_ethernet_header ||
            descriptor->packet_type == WLAN_PACKET_BLOCK_ACK_REQUEST)
            receive_in_order(priv, *descriptor, std::move(transfer));
        break;
    }
}
