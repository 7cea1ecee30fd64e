// tx_queues.cpp: which frame goes next.
//
// The interfaces take turns. Within one, the access category decides, then its two priorities take
// turns, then the receivers.
#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/data/data_parts.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t too_many = 128;  // frames in one queue, when the interface has to drop some

unsigned last_interface;  // that had its turn

// A station with an access point sends everything there, so it has one peer for all receivers.
bool has_many_peers(const dlan_priv_rec &priv)
{
    return !priv.is_station() || priv.net_mode != WLAN_INFRASTRUCTURE;
}

bool port_is_closed(const dlan_priv_rec &priv)
{
    return priv.eapol_port_ctrl && !priv.eapol_port_open;
}

wifi_address receiver_of(const dlan_buffer_rec &frame)
{
    wifi_address address{};
    std::copy_n(frame.data().begin(), address.size(), address.begin());
    return wifi_is_group(address) ? wifi_broadcast : address;
}

wlan_tx_peer make_peer(dlan_priv_rec &priv, const wifi_address &address)
{
    wlan_tx_peer peer{.address = address};
    if (priv.is_station()) {
        peer.has_ht = !has_many_peers(priv) && wlan_data_of(priv).network_has_ht;
        peer.max_amsdu = peer.has_ht ? priv.max_amsdu : 0;
    } else if (const peer_entry *station = wlan_peer_find(priv, address)) {
        peer.has_ht = priv.uap_11n_active && station->ht;
        peer.max_amsdu = peer.has_ht ? station->max_amsdu : 0;
        peer.is_paused = station->power_save;
    }
    for (wlan_tid_queue &queue : peer.queues)
        queue.session_threshold = tx_time_get() & 15;  // random, up to 15
    return peer;
}

// The receiver's queues. Null for a station without a network.
wlan_tx_peer *peer_for(dlan_priv_rec &priv, const dlan_buffer_rec &frame)
{
    std::list<wlan_tx_peer> &peers = wlan_data_of(priv).peers;
    if (!has_many_peers(priv))
        return peers.empty() ? nullptr : &peers.front();
    wifi_address address = receiver_of(frame);
    wlan_tx_peer *known = wlan_wmm_find_peer(priv, address);
    return known ? known : &peers.emplace_back(make_peer(priv, address));
}

std::uint8_t tid_for(dlan_priv_rec &priv, const dlan_buffer_rec &frame)
{
    constexpr std::uint8_t best_effort = 0;
    const peer_entry *station =
        priv.is_station() ? nullptr : wlan_peer_find(priv, receiver_of(frame));
    bool lacks_wmm = station && !station->wmm;
    return wlan_data_of(priv).wmm.effective_tid(lacks_wmm ? best_effort : frame.priority);
}

bool has_frames(const wlan_tx_peer &peer)
{
    return !peer.is_paused && std::ranges::any_of(peer.queues, [](const wlan_tid_queue &queue) {
        return !queue.frames.empty();
    });
}

std::optional<wlan_tx_choice> pick_from(dlan_priv_rec &priv)
{
    wlan_data_state &data = wlan_data_of(priv);
    for (wlan_access_category category : data.wmm.ac_order) {
        auto [low, high] = wlan_ac_tid_pairs[category];
        bool is_turn_of_low = data.last_tid[category] == high;
        for (std::uint8_t tid : {is_turn_of_low ? low : high, is_turn_of_low ? high : low})
            for (wlan_tx_peer &peer : data.peers)
                if (!peer.is_paused && !peer.queues[tid].frames.empty())
                    return wlan_tx_choice{&priv, &peer, tid};
    }
    return std::nullopt;
}

// Takes all frames of a peer, to be given back when interrupts are on again.
void take_all(wlan_tx_peer &peer, std::vector<dlan_buffer> &taken)
{
    for (wlan_tid_queue &queue : peer.queues) {
        std::ranges::move(queue.frames, std::back_inserter(taken));
        queue.frames.clear();
    }
}

// The oldest frame of a long queue, or of a dozing station's. Null when there is neither.
dlan_buffer take_one_too_many(dlan_priv_rec &priv)
{
    irq_guard masked;
    for (wlan_tx_peer &peer : wlan_data_of(priv).peers)
        for (wlan_tid_queue &queue : peer.queues)
            if (queue.frames.size() > (peer.is_paused ? 0 : too_many)) {
                dlan_buffer oldest = std::move(queue.frames.front());
                queue.frames.pop_front();
                return oldest;
            }
    return nullptr;
}

void drop(std::vector<dlan_buffer> frames)
{
    for (dlan_buffer &frame : frames)
        wlan_tx_frame_done(std::move(frame), -1);
}

}  // namespace

wlan_tx_peer *wlan_wmm_find_peer(dlan_priv_rec &priv, const wifi_address &address)
{
    std::list<wlan_tx_peer> &peers = wlan_data_of(priv).peers;
    auto found = std::ranges::find(peers, address, &wlan_tx_peer::address);
    return found == peers.end() ? nullptr : &*found;
}

void wlan_wmm_enqueue(dlan_buffer frame)
{
    dlan_priv_rec &priv = dlan_adapter.ifaces[frame->if_index];
    if (priv.link_up) {
        irq_guard masked;
        if (wlan_tx_peer *peer = peer_for(priv, *frame)) {
            wlan_tid_queue &queue = peer->queues[tid_for(priv, *frame)];
            frame->arrived_tick = tx_time_get();
            queue.frames.push_back(std::move(frame));
            ++queue.frames_since_reset;
            return;
        }
    }
    wlan_tx_frame_done(std::move(frame), -1);
}

bool wlan_has_queued_frames(const dlan_priv_rec &priv)
{
    irq_guard masked;
    return !port_is_closed(priv) && std::ranges::any_of(wlan_data_of(priv).peers, has_frames);
}

bool wlan_wmm_all_idle()
{
    return std::ranges::none_of(dlan_adapter.ifaces, wlan_has_queued_frames);
}

std::optional<wlan_tx_choice> wlan_wmm_pick()
{
    irq_guard masked;
    for (unsigned i = 1; i <= dlan_interfaces; ++i) {
        dlan_priv_rec &priv = dlan_adapter.ifaces[(last_interface + i) % dlan_interfaces];
        if (port_is_closed(priv))
            continue;
        if (std::optional<wlan_tx_choice> choice = pick_from(priv))
            return choice;
    }
    return std::nullopt;
}

dlan_buffer wlan_wmm_take(const wlan_tx_choice &choice)
{
    irq_guard masked;
    std::deque<dlan_buffer> &frames = choice.queue().frames;
    dlan_buffer frame = std::move(frames.front());
    frames.pop_front();
    return frame;
}

void wlan_wmm_put_back(const wlan_tx_choice &choice, dlan_buffer frame)
{
    irq_guard masked;
    frame->flags |= DLAN_REQUEUED;
    choice.queue().frames.push_front(std::move(frame));
}

void wlan_wmm_served(const wlan_tx_choice &choice)
{
    irq_guard masked;
    wlan_data_state &data = wlan_data_of(*choice.priv);
    last_interface = choice.priv->if_index;
    data.last_tid[wlan_wmm_tid_access_category(choice.tid)] = choice.tid;
    auto served = std::ranges::find(data.peers, choice.peer->address, &wlan_tx_peer::address);
    data.peers.splice(data.peers.end(), data.peers, served);
}

std::size_t wlan_wmm_count(const dlan_priv_rec &priv)
{
    std::size_t count = 0;
    for (const wlan_tx_peer &peer : wlan_data_of(priv).peers)
        for (const wlan_tid_queue &queue : peer.queues)
            count += queue.frames.size();
    return count;
}

void wlan_wmm_shed_one(dlan_priv_rec &priv)
{
    if (dlan_buffer frame = take_one_too_many(priv))
        wlan_tx_frame_done(std::move(frame), -1);
}

void wlan_wmm_add_peer(dlan_priv_rec &priv, const wifi_address &address)
{
    irq_guard masked;
    wlan_data_of(priv).peers.push_back(make_peer(priv, address));
}

void wlan_wmm_flush_interface(dlan_priv_rec &priv)
{
    if (priv.is_station())
        wlan_bypass_flush();
    wlan_rx_reorder_delete_all(priv);
    wlan_data_state &data = wlan_data_of(priv);
    data.ba_tx.clear();
    data.wmm = {};
    // Another network may accept what this one has declined.
    for (wlan_tid_ranks &ranks : data.ranks)
        ranks.ampdu = ranks.user;
    std::vector<dlan_buffer> taken;
    {
        irq_guard masked;
        for (wlan_tx_peer &peer : data.peers)
            take_all(peer, taken);
        data.peers.clear();
    }
    drop(std::move(taken));
}

void wlan_wmm_remove_peer(dlan_priv_rec &priv, const wifi_address &address)
{
    wlan_rx_reorder_delete_peer(priv, address);
    wlan_data_state &data = wlan_data_of(priv);
    std::erase_if(data.ba_tx, [&](const auto &session) { return session.peer == address; });
    std::vector<dlan_buffer> taken;
    {
        irq_guard masked;
        if (wlan_tx_peer *peer = wlan_wmm_find_peer(priv, address))
            take_all(*peer, taken);
        std::erase_if(data.peers, [&](const auto &peer) { return peer.address == address; });
    }
    drop(std::move(taken));
}

void wlan_wmm_set_peer_paused(dlan_priv_rec &priv, const wifi_address &address, bool paused)
{
    irq_guard masked;
    if (wlan_tx_peer *peer = wlan_wmm_find_peer(priv, address))
        peer->is_paused = paused;
}
