// w5j2_frames.cpp: Ethernet frames between the driver and the air.
#include <algorithm>
#include <utility>

#include "machine/core/bus.h"
#include "machine/radio/w5j2/w5j2_core.h"

namespace machine {
namespace {

constexpr std::uint16_t any_group_passes = 0x0180;  // bits of filter_: promiscuous, or all groups

// The descriptor before each frame, and the types in it.
constexpr std::size_t descriptor_size = 16, rate_offset = 11, rate_kind_offset = 14;
constexpr std::uint16_t type_data = 0, type_management = 0x00E5, type_amsdu = 0x00E6;
constexpr std::uint8_t amsdu_mark = 0x80;  // in the first byte of 802.11's QoS control
constexpr unsigned most_waiting_frames = 32;

constexpr std::uint16_t least_type = 0x0600;  // smaller values are lengths

}  // namespace

// The driver's descriptor:
//
//     interface: type, number | length (2) | from here to the frame (2) | type (2) | 0 (4)
//         | priority | flags | delay | 0
bool w5j2_core::take_frames(frame_view transfer)
{
    if (in_flight_ >= most_waiting_frames) {
        has_refused_ = true;
        return false;
    }
    byte_reader in{transfer};
    unsigned from = in.u8();
    in.skip(1);
    std::size_t length = in.le16(), offset = in.le16();
    unsigned type = in.le16();
    if (in.failed() || offset < descriptor_size || offset + length > transfer.size() ||
        (type != type_data && type != type_amsdu)) {
        report_misuse("w5j2", "a frame of %zu bytes at %zu, of type %u, in a transfer of %zu",
                      length, offset, type, transfer.size());
        return true;
    }
    frame_view content = transfer.subspan(offset, length);
    if (content.empty())
        return true;  // only tells that the host has nothing more to send
    std::vector<frame> frames{copy_of(content)};
    if (type == type_amsdu) {
        bytes aggregate = write_header({.kind = frame_kind::qos_data, .flags = flag_from_network});
        aggregate[aggregate.size() - 2] |= amsdu_mark;
        append(aggregate, content);
        frames = read_data(aggregate);
    }
    for (const frame &each : frames) {
        if (from == access_point_interface)
            point_->send(each);
        else
            send_from_station(each);
    }
    return true;
}

void w5j2_core::send_from_station(frame_view ethernet)
{
    bool is_adhoc = adhoc_->is_running();
    if (!is_adhoc && (!station_->is_joined() || !may_send(ethernet)))
        return;
    ++in_flight_;
    ++sent_;
    auto finish = [this](bool acknowledged) {
        --in_flight_;
        if (!acknowledged)
            ++lost_;
        if (std::exchange(has_refused_, false))
            host_.ready();
    };
    if (is_adhoc)
        adhoc_->send(ethernet, finish);
    else
        station_->send(ethernet, finish);
}

std::uint32_t w5j2_core::wakes_for() const
{
    static constexpr std::uint8_t action_set = 1;
    auto configured = stored_.find(stored_key(WLAN_CMD_HOST_SLEEP, {&action_set, 1}));
    if (configured == stored_.end())
        return ~0u;  // everything
    // action (2) | conditions (4) | ...
    byte_reader in{configured->second};
    in.skip(2);
    return in.le32();
}

bool w5j2_core::is_wanted(interface_type to, frame_view ethernet) const
{
    mac_address receiver = ethernet_destination(ethernet);
    bool is_broadcast = receiver == broadcast_mac;
    if (to == station_interface && is_group(receiver) && !is_broadcast &&
        !(filter_ & any_group_passes) && std::ranges::count(groups_, receiver) == 0)
        return false;
    std::uint32_t condition = is_broadcast         ? on_broadcast
                              : is_group(receiver) ? on_group
                                                   : on_unicast;
    return !host_sleeps_ || wakes_for() & condition;
}

// The module's descriptor:
//
//     interface: type, number | length (2) | from here to the frame (2) | type (2)
//         | sequence number (2) | priority | rate | 0 (2) | what the rate is | 0
//
// Behind the descriptor the frame has its length where Ethernet has the type, and an LLC header.
void w5j2_core::hand_over(interface_type to, frame_view ethernet)
{
    if (!is_wanted(to, ethernet))
        return;
    note_activity(false);
    ++received_;
    bytes content = copy_of(ethernet);
    if (ethernet_type(ethernet) >= least_type) {
        content.resize(2 * mac_size);
        append_be16(content, ethernet.size() - 2 * mac_size + sizeof llc_header);
        append(content, llc_header);
        append(content, ethernet.subspan(2 * mac_size));
    }
    bytes transfer{to, numbers_[to]};
    append_le16(transfer, content.size());
    append_le16(transfer, descriptor_size);
    append_le16(transfer, type_data);
    if (to == station_interface) {
        append_le16(transfer, station_->received().sequence);
        transfer.push_back(station_->received().tid);
    }
    transfer.resize(descriptor_size);
    transfer[rate_offset] = highest_mcs;
    transfer[rate_kind_offset] = is_11n;
    append(transfer, content);
    host_.give(w5j2_data_port, std::move(transfer));
}

// A probe request goes to the driver whole:
//
//     descriptor | length of the body (2) | header, with room for a fourth address | body
void w5j2_core::hand_over_request(frame_view mpdu)
{
    constexpr std::size_t header_room = 30;
    if (host_sleeps_)
        return;
    std::size_t header = header_size(mpdu), body = mpdu.size() - header;
    bytes transfer{access_point_interface, numbers_[access_point_interface]};
    append_le16(transfer, 2 + header_room + body);
    append_le16(transfer, descriptor_size);
    append_le16(transfer, type_management);
    transfer.resize(descriptor_size);
    append_le16(transfer, body);
    append(transfer, mpdu.first(header));
    transfer.resize(descriptor_size + 2 + header_room);
    append(transfer, mpdu.subspan(header));
    host_.give(w5j2_data_port, std::move(transfer));
}

}  // namespace machine
