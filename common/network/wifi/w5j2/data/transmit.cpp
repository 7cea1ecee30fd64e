// transmit.cpp: frames for the module. Before each one stands a descriptor:
//
//     interface's type (1) | its number (1) | frame's length (2) | frame's offset (2)
//         | a wlan_packet_type (2) | 0 (4) | priority (1) | flags (1)
//         | delay in the queue, kept 0 (1) | 0 | only for the printer's own network: 0 (4)
#include <algorithm>

#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/data/data_parts.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t descriptor_size = 16, uap_descriptor_size = 20;
constexpr std::size_t flags_place = 13;
constexpr std::uint8_t flag_null_frame = 0x01, flag_last_frame = 0x08;
constexpr std::uint16_t wapi_type = 0x88B4;

// The frames of handshakes, EAPOL and WAPI, while an interface has port control. They go first.
std::deque<dlan_buffer> bypass;

void write_descriptor(dlan_priv_rec &priv, dlan_buffer_rec &frame, std::uint16_t packet_type,
                      std::uint8_t flags = 0)
{
    std::size_t size = priv.is_station() ? descriptor_size : uap_descriptor_size;
    auto length = static_cast<std::uint16_t>(frame.length);
    byte_writer out{frame.push(size)};
    out.u8(priv.if_type);
    out.u8(priv.if_number);
    out.le16(length);
    out.le16(static_cast<std::uint16_t>(size));
    out.le16(packet_type);
    out.le32(0);
    out.u8(frame.priority);
    out.u8(flags);
    out.fill(size - out.size());
}

// For a module with a sleep period: whether nothing follows the frame that is about to be sent.
// Otherwise notes that an empty frame must.
bool wlan_tx_last_packet_check()
{
    if (!dlan_adapter.tx_sleep_gate)
        return false;
    bool is_last = wlan_bypass_idle() && wlan_wmm_all_idle() && !wlan_has_commands();
    dlan_adapter.null_frame_owed = !is_last;
    return is_last;
}

// The module may doze after the last frame, and is told which one that is.
std::uint8_t last_frame_flag(const dlan_priv_rec &priv)
{
    if (!priv.is_station() || !dlan_adapter.tx_sleep_enable || !wlan_tx_last_packet_check())
        return 0;
    dlan_adapter.tx_paused = true;
    return flag_last_frame;
}

// Returns false when the port was busy, and the frame is to be sent again. One that the port can't
// take at all is dropped.
bool write_to_port(dlan_buffer &frame)
{
    // Set before the port is asked: if it is busy, the end of a transfer clears this, perhaps at
    // once.
    dlan_adapter.data_port_busy = true;
    dlan_write result = wlan_write_data_async(frame, DLAN_DATA_PORT);
    if (result == dlan_write::busy)
        return false;
    if (result == dlan_write::failed)
        wlan_write_complete(std::move(frame), -1);
    dlan_adapter.data_port_busy = false;
    return true;
}

// As write_to_port(). A frame that is sent again has its descriptor already.
bool send_frame(dlan_priv_rec &priv, dlan_buffer &frame, std::uint16_t packet_type)
{
    if (!(frame->flags & DLAN_REQUEUED))
        write_descriptor(priv, *frame, packet_type, last_frame_flag(priv));
    if (write_to_port(frame))
        return true;
    frame->data()[flags_place] = 0;  // others may come before it
    dlan_adapter.tx_paused = false;
    return false;
}

bool is_of_handshake(const dlan_buffer_rec &frame)
{
    std::uint16_t type = wifi_ethernet_type(frame.data());
    return type == wifi_eapol_type || type == wapi_type;
}

// --- A-MSDUs: several Ethernet frames in one transfer. Each begins at a multiple of 4 bytes:
//
//     receiver (6) | sender (6) | length of what follows (2) | SNAP header (6) | Ethernet type (2)
//         | data

constexpr std::size_t length_size = 2;

constexpr std::size_t padding_after(std::size_t size)
{
    return (4 - size % 4) % 4;
}

// How many of the first frames one transfer can carry.
std::size_t count_fitting(const std::deque<dlan_buffer> &frames, std::size_t limit)
{
    std::size_t count = 0, size = 0;
    for (const dlan_buffer &frame : frames) {
        size += padding_after(size) + frame->length + length_size + wifi_snap_header.size();
        if (descriptor_size + size > limit || frame->flags & DLAN_REQUEUED)
            break;
        ++count;
    }
    return count;
}

void wlan_amsdu_add_subframe(byte_writer &out, byte_span ethernet)
{
    constexpr std::size_t addresses = 12;
    out.fill(padding_after(out.size()));
    out.bytes(ethernet.first(addresses));
    out.be16(static_cast<std::uint16_t>(ethernet.size() - addresses + wifi_snap_header.size()));
    out.bytes(wifi_snap_header);
    out.bytes(ethernet.subspan(addresses));
}

// Takes the first frames as one A-MSDU, and counts them as sent. Null when there are fewer than
// two, or the priority has no rank for that.
dlan_buffer take_aggregate(const wlan_tx_choice &choice)
{
    std::size_t limit = std::min(choice.peer->max_amsdu, dlan_adapter.txbuf_cur_size);
    std::size_t count = count_fitting(choice.queue().frames, limit);
    if (wlan_data_of(*choice.priv).ranks[choice.tid].amsdu == wlan_no_aggregation || count < 2)
        return nullptr;
    dlan_buffer aggregate = wlan_alloc_buffer(limit, dlan_tx_headroom, DLAN_DATA);
    aggregate->if_index = choice.priv->if_index;
    aggregate->priority = choice.queue().frames.front()->priority;
    byte_writer out{aggregate->data()};
    for (; count > 0; --count) {
        dlan_buffer frame = wlan_wmm_take(choice);
        wlan_amsdu_add_subframe(out, frame->data());
        wlan_tx_frame_done(std::move(frame), 0);
    }
    aggregate->length = out.size();
    return aggregate;
}

bool may_aggregate(const wlan_tx_choice &choice)
{
    const dlan_priv_rec &priv = *choice.priv;
    return choice.peer->has_ht && !priv.scan_held && !priv.wps_active &&
           !wlan_ba_tx_find(wlan_data_of(priv), choice.tid, choice.peer->address);
}

}  // namespace

void dlan_accept_tx_frame(dlan_buffer frame)
{
    frame->kind = DLAN_DATA;
    frame->flags = DLAN_OS_OWNED;
    if (!dlan_adapter.ifaces[frame->if_index].eapol_port_ctrl || !is_of_handshake(*frame)) {
        wlan_wmm_enqueue(std::move(frame));
        return;
    }
    irq_guard masked;
    bypass.push_back(std::move(frame));
}

void wlan_tx_frame_done(dlan_buffer frame, int status)
{
    if (frame->flags & DLAN_OS_OWNED)
        wosl_send_done(std::move(frame), status);
}

void wlan_write_complete(dlan_buffer transfer, int status)
{
    dlan_adapter.data_port_busy = false;
    if (status != 0)
        dlan_adapter.tx_paused = false;  // the module may not know that this was the last frame
    wlan_tx_frame_done(std::move(transfer), status);
}

// --- frames of handshakes

bool wlan_bypass_idle()
{
    return bypass.empty();
}

void wlan_bypass_send()
{
    dlan_buffer frame;
    {
        irq_guard masked;
        if (bypass.empty())
            return;
        frame = std::move(bypass.front());
        bypass.pop_front();
    }
    if (send_frame(dlan_adapter.ifaces[frame->if_index], frame, WLAN_PACKET_DATA))
        return;
    irq_guard masked;
    frame->flags |= DLAN_REQUEUED;
    bypass.push_front(std::move(frame));
}

void wlan_bypass_flush()
{
    std::deque<dlan_buffer> dropped;
    {
        irq_guard masked;
        dropped.swap(bypass);
    }
    for (dlan_buffer &frame : dropped)
        wlan_tx_frame_done(std::move(frame), -1);
}

// --- all others

void wlan_wmm_drain()
{
    while (!dlan_adapter.data_port_busy && !dlan_adapter.tx_paused) {
        std::optional<wlan_tx_choice> choice = wlan_wmm_pick();
        if (!choice)
            return;
        dlan_buffer frame;
        if (!(choice->queue().frames.front()->flags & DLAN_REQUEUED) && may_aggregate(*choice)) {
            wlan_ba_consider(*choice);
            frame = take_aggregate(*choice);
        }
        std::uint16_t packet_type = frame ? WLAN_PACKET_AMSDU : WLAN_PACKET_DATA;
        if (!frame)
            frame = wlan_wmm_take(*choice);
        if (send_frame(*choice->priv, frame, packet_type))
            wlan_wmm_served(*choice);
        else
            wlan_wmm_put_back(*choice, std::move(frame));
    }
}

// --- before the module dozes

void wlan_send_last_null_frame()
{
    dlan_priv_rec &priv = dlan_station();
    if (dlan_adapter.removed || !priv.link_up || dlan_adapter.data_port_busy)
        return;
    constexpr std::uint8_t highest_priority = 7;
    dlan_buffer frame = wlan_alloc_buffer(0, dlan_tx_headroom, DLAN_DATA);
    frame->priority = highest_priority;
    write_descriptor(priv, *frame, WLAN_PACKET_DATA, flag_null_frame | flag_last_frame);
    dlan_adapter.tx_paused = true;
    if (write_to_port(frame))
        dlan_adapter.null_frame_owed = false;
    else
        dlan_adapter.tx_paused = false;
}
