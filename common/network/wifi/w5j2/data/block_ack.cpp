// block_ack.cpp: sessions of block acknowledgement. In one, frames of one priority travel in
// aggregates, and may overtake each other. The module does this; the sessions are agreed on here.
//
//     WLAN_CMD_ADDBA_REQUEST asks the peer for one:
//         result | peer (6) | token | parameters (2) | time limit (2) | first sequence number (2)
//     WLAN_CMD_ADDBA_RESPONSE answers a peer:
//         result | peer (6) | token | status (2) | parameters (2) | time limit (2)
//             | first sequence number (2)
//     WLAN_CMD_DELBA ends one:
//         result | peer (6) | parameters (2) | reason (2) | 0
//
// The parameters are bits. Of the first two commands: 0 A-MSDUs, 1 immediate, 2 to 5 priority, 6 to
// 15 size of the window. Of the last: 11 the sender of the frames ends it, 12 to 15 priority.
#include <algorithm>
#include <array>

#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

constexpr std::uint16_t reason_timeout = 39;
constexpr std::uint8_t result_no_answer = 2;
constexpr std::size_t most_tx_sessions = 2;  // of both interfaces
// With more waiting frames, the printer's own network grants no sessions.
constexpr std::size_t busy_queue = 128;
constexpr std::uint16_t sender_ends_it = 0x0800;  // in the parameters of WLAN_CMD_DELBA

std::uint8_t last_token;

// The priority in the parameters of a request or an answer.
std::uint8_t tid_of(std::uint16_t parameters)
{
    return parameters >> 2 & 7;
}

// The priority in the parameters of WLAN_CMD_DELBA.
std::uint8_t ended_tid(std::uint16_t parameters)
{
    return parameters >> 12 & 7;
}

// --- sessions towards a peer

// Returns false when the command couldn't be queued. So does the next one.
bool request_session(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer)
{
    constexpr std::uint16_t immediate = 0x0002;
    const wlan_data_state &data = wlan_data_of(priv);
    last_token = last_token == 0xFF ? 1 : last_token + 1;
    std::array<std::uint8_t, 14> record{};
    byte_writer out{record};
    out.u8(0);
    out.bytes(peer);
    out.u8(last_token);
    out.le16(static_cast<std::uint16_t>(tid << 2 | data.ba_tx_window << 6 | immediate));
    out.le16(static_cast<std::uint16_t>(data.ba_timeout));
    return wlan_issue_command(priv, {.code = WLAN_CMD_ADDBA_REQUEST, .data = record}) !=
           DLAN_FAILED;
}

// `is_sender`: the frames of the session are the printer's.
bool request_teardown(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer,
                      bool is_sender, std::uint16_t reason = 0)
{
    std::array<std::uint8_t, 12> record{};
    byte_writer out{record};
    out.u8(0);
    out.bytes(peer);
    out.le16(static_cast<std::uint16_t>(tid << 12 | (is_sender ? sender_ends_it : 0)));
    out.le16(reason);
    return wlan_issue_command(priv, {.code = WLAN_CMD_DELBA, .data = record}) != DLAN_FAILED;
}

void delete_tx_session(wlan_data_state &data, std::uint8_t tid, const wifi_address &peer)
{
    std::erase_if(data.ba_tx, [&](const wlan_ba_tx_session &session) {
        return session.tid == tid && session.peer == peer;
    });
}

void wlan_ba_stream_delete(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer,
                           bool is_sender)
{
    if (is_sender)
        delete_tx_session(wlan_data_of(priv), tid, peer);
    else
        wlan_rx_reorder_delete(priv, tid, peer);
}

std::size_t count_tx_sessions()
{
    std::size_t count = 0;
    for (const dlan_priv_rec &priv : dlan_adapter.ifaces)
        count += wlan_data_of(priv).ba_tx.size();
    return count;
}

// See wlan_tid_ranks::ampdu. Each station of the printer's own network has its own.
std::uint8_t &ampdu_rank(dlan_priv_rec &priv, std::uint8_t tid, const wifi_address &peer)
{
    peer_entry *station = priv.is_station() ? nullptr : wlan_peer_find(priv, peer);
    return station ? station->ampdu_ranks[tid] : wlan_data_of(priv).ranks[tid].ampdu;
}

// --- commands

bool copy_record(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data);
    return true;
}

// The order's data is the event with the peer's request.
bool wlan_prepare_addba_rsp(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::uint16_t kept_parameters = 0x003E;  // immediate, and the priority
    byte_reader in{order.data};
    in.skip(1);
    wifi_address peer = wifi_read_address(in);
    std::uint8_t token = in.u8();
    std::uint16_t parameters = in.le16(), time_limit = in.le16(), first = in.le16();
    std::uint8_t tid = tid_of(parameters);
    if (in.failed())
        return false;

    const wlan_data_state &data = wlan_data_of(priv);
    bool is_declined = data.ba_decline[tid] || (priv.is_station() && priv.wps_active) ||
                       (!priv.is_station() && wlan_wmm_count(priv) > busy_queue);
    body.u8(0);
    body.bytes(peer);
    body.u8(token);
    body.le16(is_declined ? WIFI_STATUS_DECLINED : WIFI_STATUS_SUCCESS);
    body.le16(static_cast<std::uint16_t>((parameters & kept_parameters) | data.ba_rx_window << 6));
    body.le16(time_limit);
    body.le16(first);
    if (!is_declined)
        wlan_rx_reorder_create(priv, tid, peer, first & wlan_sequence_mask);
    return true;
}

bool wlan_resp_addba(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    std::uint8_t result = body.u8();
    wifi_address peer = wifi_read_address(body);
    body.skip(1);
    std::uint16_t status = body.le16();
    std::uint8_t tid = tid_of(body.le16());
    if (body.failed())
        return false;
    wlan_data_state &data = wlan_data_of(priv);
    if (status == 0) {
        if (wlan_ba_tx_session *session = wlan_ba_tx_find(data, tid, peer))
            session->is_established = true;
        return true;
    }
    delete_tx_session(data, tid, peer);
    wlan_tx_peer *receiver = wlan_wmm_find_peer(priv, peer);
    if (result != result_no_answer)
        ampdu_rank(priv, tid, peer) = wlan_no_aggregation;
    else if (receiver)
        receiver->queues[tid].frames_since_reset = 0;
    return true;
}

bool wlan_ret_addba_rsp(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    body.skip(1);
    wifi_address peer = wifi_read_address(body);
    body.skip(1);
    std::uint16_t status = body.le16();
    std::uint8_t tid = tid_of(body.le16());
    if (status != 0)
        wlan_rx_reorder_delete(priv, tid, peer);
    return true;
}

// One session may wait for the end of another. It is asked for now, or given up when the other one
// couldn't be ended.
bool wlan_resp_delba(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    std::uint8_t result = body.u8();
    wifi_address peer = wifi_read_address(body);
    std::uint16_t parameters = body.le16();
    std::uint8_t tid = ended_tid(parameters);
    if (body.failed())
        return false;
    bool is_sender = parameters & sender_ends_it;
    if (result == 0)
        wlan_ba_stream_delete(priv, tid, peer, is_sender);
    std::vector<wlan_ba_tx_session> &sessions = wlan_data_of(priv).ba_tx;
    auto waiting = std::ranges::find(sessions, false, &wlan_ba_tx_session::is_established);
    if (waiting == sessions.end() || (result != 0 && !is_sender))
        return true;
    if (result != 0 || !request_session(priv, waiting->tid, waiting->peer))
        sessions.erase(waiting);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_ADDBA_REQUEST, copy_record, wlan_resp_addba},
    {WLAN_CMD_ADDBA_RESPONSE, wlan_prepare_addba_rsp, wlan_ret_addba_rsp},
    {WLAN_CMD_DELBA, copy_record, wlan_resp_delba},
};

}  // namespace

std::span<const dlan_command_row> wlan_block_ack_commands()
{
    return rows;
}

// --- towards a peer

wlan_ba_tx_session *wlan_ba_tx_find(wlan_data_state &data, std::uint8_t tid,
                                    const wifi_address &peer)
{
    for (wlan_ba_tx_session &session : data.ba_tx)
        if (session.tid == tid && session.peer == peer)
            return &session;
    return nullptr;
}

void wlan_ba_consider(const wlan_tx_choice &choice)
{
    dlan_priv_rec &priv = *choice.priv;
    wlan_data_state &data = wlan_data_of(priv);
    const wifi_address &peer = choice.peer->address;
    const wlan_tid_queue &queue = choice.queue();
    if (ampdu_rank(priv, choice.tid, peer) == wlan_no_aggregation ||
        queue.frames_since_reset <= queue.session_threshold)
        return;
    if (count_tx_sessions() < most_tx_sessions) {
        if (request_session(priv, choice.tid, peer))
            data.ba_tx.push_back({choice.tid, peer});
        return;
    }
    auto rank = [&](const wlan_ba_tx_session &session) { return data.ranks[session.tid].user; };
    auto lowest = std::ranges::min_element(data.ba_tx, {}, rank);
    if (lowest == data.ba_tx.end() || rank(*lowest) >= data.ranks[choice.tid].user)
        return;
    constexpr bool is_sender = true;
    if (request_teardown(priv, lowest->tid, lowest->peer, is_sender))
        data.ba_tx.push_back({choice.tid, peer});
}

void wlan_ba_tx_resend_all(dlan_priv_rec &priv)
{
    for (const wlan_ba_tx_session &session : wlan_data_of(priv).ba_tx)
        request_session(priv, session.tid, session.peer);
    wlan_raise_os_event(priv, DLAN_EVENT_DEFERRED_WORK);
}

void wlan_ba_timeout(dlan_priv_rec &priv, byte_span event)
{
    byte_reader in{event};
    std::uint8_t tid = in.u8() & 7;
    wifi_address peer = wifi_read_address(in);
    bool is_sender = in.u8();
    if (!in.failed())
        request_teardown(priv, tid, peer, is_sender, reason_timeout);
}

// --- from a peer

void wlan_ba_peer_request(dlan_priv_rec &priv, byte_span event)
{
    wlan_issue_command(priv,
                       {.code = WLAN_CMD_ADDBA_RESPONSE, .action = dlan_action_set, .data = event});
}

void wlan_ba_peer_teardown(dlan_priv_rec &priv, byte_span event)
{
    byte_reader in{event};
    in.skip(1);
    wifi_address peer = wifi_read_address(in);
    std::uint16_t parameters = in.le16();
    if (!in.failed())
        wlan_ba_stream_delete(priv, ended_tid(parameters), peer, !(parameters & sender_ends_it));
}
