// data_parts.h: the state of the data path, which its sources share.
//
// Queues are changed with interrupts masked, since any thread may bring a frame. All else is
// changed by the thread that runs the main loop, and by requests (see ../commands/core.h). The
// timers' thread, too, changes the sessions in `ba_rx`, when a missing frame is given up. So no
// change of a session calls the kernel midway, where another thread could take over.
#pragma once

#include <list>

#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/data/reorder_window.h"
#include "common/network/wifi/w5j2/data/wmm.h"

// The frames of one priority for one peer.
struct wlan_tid_queue {
    std::deque<dlan_buffer> frames;
    // Frames that were queued since the peer came, or since it last left a request for a session of
    // block acknowledgement unanswered. With more than the threshold, which differs from peer to
    // peer, a session is asked for.
    unsigned frames_since_reset = 0;
    unsigned session_threshold = 0;
};

// Whoever gets frames: the access point, a station, or all (broadcast).
struct wlan_tx_peer {
    wifi_address address{};
    bool has_ht = false;
    bool is_paused = false;       // it dozes, so its frames wait
    std::uint16_t max_amsdu = 0;  // in bytes; 0: it takes none
    wlan_tid_queue queues[wlan_tids];
    std::optional<std::uint16_t> last_received[wlan_tids];  // sequence numbers
};

// A session towards the peer: the module sends its frames in aggregates.
struct wlan_ba_tx_session {
    std::uint8_t tid = 0;
    wifi_address peer{};
    bool is_established = false;  // until then it is asked for, or waits for another one's end
};

// A session from the peer, whose frames may come out of order.
struct wlan_ba_rx_session {
    std::uint8_t tid = 0;
    wifi_address peer{};
    wlan_reorder_window window;
    bool is_waiting = false;       // for a frame that is missing
    std::uint32_t held_since = 0;  // in ticks
};

// How much a priority wants its frames to travel together.
constexpr std::uint8_t wlan_no_aggregation = 0xFF;  // instead of a rank
struct wlan_tid_ranks {
    // For sessions of block acknowledgement, as the user has set it: of two, the one with the
    // higher rank stays.
    std::uint8_t user = 0;
    // The same, or wlan_no_aggregation once the peer has declined a session.
    std::uint8_t ampdu = 0;
    // For A-MSDUs, which are made with any rank.
    std::uint8_t amsdu = wlan_no_aggregation;
};

struct wlan_data_state {
    wlan_wmm wmm;
    bool qos_on = true;              // the user wants WMM
    bool qos_active = false;         // the network has it
    std::uint8_t qos_info_byte = 0;  // the station's QoS Info, for access points with U-APSD

    std::list<wlan_tx_peer> peers;                       // the one that was served last is the last
    std::uint8_t last_tid[wlan_access_categories] = {};  // in each, the priority served last

    bool network_has_ht = false;
    wlan_tid_ranks ranks[wlan_tids];
    bool ba_decline[wlan_tids] = {};  // peers get no session for this priority
    // Windows in frames, and the time after which an idle session ends, in 1024 µs.
    std::uint32_t ba_tx_window = 32, ba_rx_window = 16, ba_timeout = 0xFFFF;
    std::vector<wlan_ba_tx_session> ba_tx;
    std::list<wlan_ba_rx_session> ba_rx;
};
wlan_data_state &wlan_data_of(const dlan_priv_rec &priv);

// The kind of packet, in the descriptor before each frame.
enum wlan_packet_type : std::uint16_t {
    WLAN_PACKET_DATA = 0,
    WLAN_PACKET_MANAGEMENT = 0xE5,
    WLAN_PACKET_AMSDU = 0xE6,
    WLAN_PACKET_BLOCK_ACK_REQUEST = 0xE7,  // without a frame
    WLAN_PACKET_DEBUG = 0xEF,
};

// --- tx_queues.cpp

// Null when there are no queues for this address.
wlan_tx_peer *wlan_wmm_find_peer(dlan_priv_rec &priv, const wifi_address &address);
void wlan_wmm_add_peer(dlan_priv_rec &priv, const wifi_address &address);

// The queue whose first frame may be sent now.
struct wlan_tx_choice {
    dlan_priv_rec *priv;
    wlan_tx_peer *peer;
    std::uint8_t tid;

    wlan_tid_queue &queue() const { return peer->queues[tid]; }
};
std::optional<wlan_tx_choice> wlan_wmm_pick();
// Takes that frame.
dlan_buffer wlan_wmm_take(const wlan_tx_choice &choice);
// Makes it the first again, when the data port was too busy to take it.
void wlan_wmm_put_back(const wlan_tx_choice &choice, dlan_buffer frame);
// It has been sent, so others have their turn now.
void wlan_wmm_served(const wlan_tx_choice &choice);
// Drops the frame when the interface has no connection.
void wlan_wmm_enqueue(dlan_buffer frame);
// How many frames of an interface wait.
std::size_t wlan_wmm_count(const dlan_priv_rec &priv);
// Drops the oldest frame of a long queue, or of a dozing station's.
void wlan_wmm_shed_one(dlan_priv_rec &priv);

// --- transmit.cpp

// Gives a frame back, when it came from the card. The status is 0 when it was sent, else -1.
void wlan_tx_frame_done(dlan_buffer frame, int status);

// --- receive.cpp

// Passes on a frame whose turn has come, without its descriptor: to the Wi-Fi layer, or to other
// stations of the printer's own network.
void wlan_deliver_rx(dlan_priv_rec &priv, byte_span frame);

// --- block_ack.cpp

wlan_ba_tx_session *wlan_ba_tx_find(wlan_data_state &data, std::uint8_t tid,
                                    const wifi_address &peer);
// Asks for a session when the queue is worth one, perhaps in place of another.
void wlan_ba_consider(const wlan_tx_choice &choice);
// Asks for all of them again, after a setting has changed.
void wlan_ba_tx_resend_all(dlan_priv_rec &priv);

// --- reorder.cpp

wlan_ba_rx_session *wlan_rx_reorder_find(dlan_priv_rec &priv, std::uint8_t tid,
                                         const wifi_address &peer);
// Begins a session at sequence number `first`, or after the frames that have come already. When
// there is one, only moves its window there.
void wlan_rx_reorder_create(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer,
                            std::uint16_t first);
// Delivers the frame in its turn. Without a frame, gives up what is missing before the number.
void wlan_rx_reorder_packet(dlan_priv_rec &priv, wlan_ba_rx_session &session,
                            std::uint16_t sequence, dlan_buffer frame);
// End sessions, if there are any. What they hold is delivered.
void wlan_rx_reorder_delete(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer);
void wlan_rx_reorder_delete_peer(dlan_priv_rec &priv, const wifi_address &peer);
void wlan_rx_reorder_delete_all(dlan_priv_rec &priv);

// --- tables of commands

std::span<const dlan_command_row> wlan_block_ack_commands();
std::span<const dlan_command_row> wlan_ht_commands();
std::span<const dlan_command_row> wlan_wmm_commands();
