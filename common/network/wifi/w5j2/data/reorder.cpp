// reorder.cpp: puts received frames into their order, in the sessions of block acknowledgement that
// peers have asked for.
#include <algorithm>

#include "common/network/wifi/w5j2/commands/timers.h"
#include "common/network/wifi/w5j2/data/data_parts.h"
#include "kits/kernel/kernel.h"

namespace {

// Frames wait for a missing one for so many ticks, times the size of the window.
constexpr std::uint32_t ticks_per_slot = 5;
constexpr std::uint32_t timer_ms = 100;  // how often that is checked
constexpr unsigned most_slots = 64;

dlan_timer timer;

void deliver(dlan_priv_rec &priv, const wlan_reorder_window::frames &due)
{
    for (const dlan_buffer &frame : due)
        wlan_deliver_rx(priv, frame->data());
}

// Gives up frames for which others have waited long enough. This is not the main loop's thread: the
// sessions may change as soon as a frame is delivered.
void expire()
{
    std::uint32_t now = tx_time_get();
    bool some_still_wait = false;
    std::array<wlan_reorder_window::frames, dlan_interfaces> due;
    for (dlan_priv_rec &priv : dlan_adapter.ifaces)
        for (wlan_ba_rx_session &session : wlan_data_of(priv).ba_rx) {
            bool is_over = now - session.held_since >= ticks_per_slot * session.window.size();
            if (session.is_waiting && is_over) {
                session.window.give_up_missing(due[priv.if_index]);
                session.is_waiting = false;
            }
            some_still_wait |= session.is_waiting;
        }
    if (some_still_wait)
        timer.start(timer_ms, expire);
    for (dlan_priv_rec &priv : dlan_adapter.ifaces)
        deliver(priv, due[priv.if_index]);
}

// Changes the window, and delivers what is due. What is still held gets some time until the frames
// before it are given up.
template <typename Change>
void update(dlan_priv_rec &priv, wlan_ba_rx_session &session, Change change)
{
    std::uint32_t now = tx_time_get();
    wlan_reorder_window::frames due;
    std::uint16_t old_start = session.window.start();
    change(session.window, due);
    if (!session.is_waiting || session.window.start() != old_start)
        session.held_since = now;
    session.is_waiting = !session.window.is_empty();
    if (session.is_waiting && !timer.is_running())
        timer.start(timer_ms, expire);
    deliver(priv, due);
}

}  // namespace

wlan_ba_rx_session *wlan_rx_reorder_find(dlan_priv_rec &priv, std::uint8_t tid,
                                         const wifi_address &peer)
{
    for (wlan_ba_rx_session &session : wlan_data_of(priv).ba_rx)
        if (session.tid == tid && session.peer == peer)
            return &session;
    return nullptr;
}

void wlan_rx_reorder_create(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer,
                            std::uint16_t first)
{
    if (wlan_ba_rx_session *known = wlan_rx_reorder_find(priv, tid, peer)) {
        update(priv, *known, [=](auto &window, auto &due) { window.move_to(first, due); });
        return;
    }
    wlan_data_state &data = wlan_data_of(priv);
    const wlan_tx_peer *sender = wlan_wmm_find_peer(priv, peer);
    // Frames may have come since the peer asked.
    std::optional<std::uint16_t> last = sender ? sender->last_received[tid] : std::nullopt;
    if (last && wlan_sequence_distance(first, *last) < wlan_half_of_sequence)
        first = (*last + 1) & wlan_sequence_mask;
    auto size = static_cast<std::uint16_t>(std::clamp(data.ba_rx_window, 1u, most_slots));
    data.ba_rx.push_back({.tid = tid, .peer = peer, .window = {first, size}});
}

void wlan_rx_reorder_packet(dlan_priv_rec &priv, wlan_ba_rx_session &session,
                            std::uint16_t sequence, dlan_buffer frame)
{
    update(priv, session, [&](auto &window, auto &due) {
        if (frame)
            window.put(sequence & wlan_sequence_mask, frame, due);
        else
            window.move_to(sequence & wlan_sequence_mask, due);
    });
}

// taken_frames (2) | length (2) | peer (6) | priority (1) | 0 | first sequence number (2)
//     | length of the bits (2) | a bit for each frame from the first on
void wlan_rx_reorder_fw_report(dlan_priv_rec &priv, byte_span tlvs)
{
    constexpr std::uint16_t taken_frames = 0x0199;
    constexpr std::size_t least_tlv = 16;  // without the bits
    byte_reader in{tlvs};
    while (in.left() > least_tlv && in.le16() == taken_frames) {
        byte_reader value = in.nested(in.le16());
        wifi_address peer = wifi_read_address(value);
        std::uint8_t tid = value.u8();
        value.skip(1);
        std::uint16_t first = value.le16();
        byte_span bits = value.bytes(value.le16());
        wlan_ba_rx_session *session = wlan_rx_reorder_find(priv, tid, peer);
        if (!session || value.failed())
            return;
        update(priv, *session, [=](auto &window, auto &due) {
            for (std::size_t i = 0; i < 8 * bits.size(); ++i)
                if (bits[i / 8] >> i % 8 & 1)
                    window.skip((first + i) & wlan_sequence_mask, due);
        });
    }
}

void wlan_rx_reorder_delete(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer)
{
    wlan_ba_rx_session *session = wlan_rx_reorder_find(priv, tid, peer);
    if (!session)
        return;
    wlan_reorder_window::frames due;
    session->window.give_up_missing(due);
    wlan_data_of(priv).ba_rx.remove_if([=](const auto &other) { return &other == session; });
    deliver(priv, due);
}

void wlan_rx_reorder_delete_peer(dlan_priv_rec &priv, const wifi_address &peer)
{
    for (std::uint8_t tid = 0; tid < wlan_tids; ++tid)
        wlan_rx_reorder_delete(priv, tid, peer);
}

void wlan_rx_reorder_delete_all(dlan_priv_rec &priv)
{
    std::list<wlan_ba_rx_session> &sessions = wlan_data_of(priv).ba_rx;
    while (!sessions.empty()) {
        wifi_address peer = sessions.front().peer;
        wlan_rx_reorder_delete(priv, sessions.front().tid, peer);
    }
}
