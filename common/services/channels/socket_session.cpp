/*
 * Carries one TCP connection's data to the parsers and their answers back. run() opens the
 * session, sets up the callbacks and then sleeps on an event flag; the parsers fetch data through
 * receive(), while session events and a writable socket wake the loop to send answers. It ends
 * with the "inactive" that follows an "active", after which the remaining answers get a last,
 * blocking attempt.
 */
#include "common/services/channels/socket_session.h"

#include <algorithm>

#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/pages/job/print_job_info.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr int last_answers_timeout_ms = 2000;
constexpr std::uint32_t something_has_happened = 1;  // the flag of `wake_`

}  // namespace

socket_session::socket_session(tcp_client &client, const options &chosen)
    : client_{client}, options_{chosen}
{
    tx_event_flags_create(wake_, "socket session");
}

socket_session::~socket_session()
{
    // Closed before the flags go, since its events set them through wake().
    if (session_)
        net_io_close(session_);
    tx_event_flags_delete(wake_);
}

bool socket_session::run()
{
    static constexpr net_io_func_table functions{
        [](void *buffer, std::uint32_t size, std::uint32_t *timeout_ms, void *self) {
            return static_cast<socket_session *>(self)->receive(buffer, size, timeout_ms);
        },
        [](net_io_session_event_t event, void *self) {
            static_cast<socket_session *>(self)->on_event(event);
        }};
    tm_sockaddr own;
    tfGetSockName(client_.socket, &own);
    // Has Wi-Fi scans stay on a guest's channel while it prints. An empty address doesn't count.
    wifi_uap_print_job guest{options_.type == e_Print ? own : tm_sockaddr{}};
    if (net_io_open(options_.type, &functions, this, &session_) != NET_IO_OK)
        return false;
    if (options_.type == e_Print)
        net_io_set_ticket(session_, {.copies = options_.copies,
                                     .end_is_marked = options_.length != until_closed});
    tfRegisterSocketCB(
        client_.socket, [](int, int, void *self) { static_cast<socket_session *>(self)->wake(); },
        TM_CB_WRITE_READY, this);
    client_.parsers_wait = net_io_get_host(session_);
    net_io_ready(session_);

    while (!is_over_) {
        std::uint32_t events;
        // The flag is cleared on waking, before the answers are sent, so anything that happens
        // meanwhile sets it again and isn't missed.
        tx_event_flags_get(wake_, something_has_happened, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
        send_answers(TM_MSG_DONTWAIT);
    }
    client_.parsers_wait = nullptr;
    tfRegisterSocketCB(client_.socket, nullptr, 0);
    tfSetSockOpt(client_.socket, TM_SO_SNDTIMEO, last_answers_timeout_ms);
    // May block now, up to two seconds for a send; on a timeout the rest goes unsent.
    send_answers(0);
    client_.has_lost_job = options_.length == until_closed && net_io_was_given_up(session_);
    return true;
}

void socket_session::cancel()
{
    if (session_)
        net_io_cancel(session_);
}

bool socket_session::was_interrupted() const
{
    return sys_job_mgr_is_shutting_down() && !net_io_was_canceled(session_);
}

int socket_session::receive(void *buffer, std::uint32_t size, std::uint32_t *timeout_ms)
{
    if (unread() == 0)
        return 0;
    tfSetSockOpt(client_.socket, TM_SO_RCVTIMEO, static_cast<int>(*timeout_ms));
    // Compared in 64 bits, because without a given length unread() is near 2^64. With 100 bytes
    // left and room for 4096, it asks for 100.
    int wanted = static_cast<int>(std::min<std::uint64_t>(size, unread()));
    int got = tfRecv(client_.socket, buffer, wanted, *timeout_ms == 0 ? TM_MSG_DONTWAIT : 0);
    if (got < 0) {
        // On a failed read the timeout becomes the reason: nonzero says that the connection is
        // finished with.
        bool has_paused = client_.host().ticks() >= host_pause_ticks;
        // A printer that is being switched off doesn't wait for a host that pauses.
        bool is_cut_off = (has_paused && sys_job_mgr_is_shutting_down()) ||
                          tfGetSocketError(client_.socket) != TM_EWOULDBLOCK;
        *timeout_ms = is_cut_off ? 1 : 0;  // 0: nothing came in time
    } else {
        received_ += got;
    }
    return got;
}

void socket_session::on_event(net_io_session_event_t event)
{
    // An "inactive" also comes before the session's turn, and that one mustn't end run().
    if (event == NET_IO_SESSION_EVENT_ACTIVE)
        was_active_ = true;
    else if (event == NET_IO_SESSION_EVENT_INACTIVE && was_active_)
        is_over_ = true;
    // Comes after `is_over_` is set, so that run(), once woken, finds it.
    wake();
}

// Returns when no answer is left, or the socket takes no more. `flags` are those of tfSend().
void socket_session::send_answers(int flags)
{
    for (;;) {
        if (!answer_) {
            answer_.reset(
                static_cast<std::uint8_t *>(net_io_get_send_data(session_, &answer_length_)));
            answer_sent_ = 0;
            if (!answer_)
                return;
        }
        // A partly sent answer stays in the members: after 60 of 100 bytes the next call goes on
        // at byte 60. If the socket is broken, or answers aren't wanted, each is discarded so that
        // the queue still empties.
        if (options_.sends_answers && answer_sent_ < answer_length_) {
            int sent = tfSend(client_.socket, answer_.get() + answer_sent_,
                              static_cast<int>(answer_length_ - answer_sent_), flags);
            answer_sent_ += std::max(sent, 0);
            bool is_broken = sent < 0 && tfGetSocketError(client_.socket) != TM_EWOULDBLOCK;
            if (answer_sent_ < answer_length_ && !is_broken)
                return;
        }
        answer_.reset();
    }
}

void socket_session::wake()
{
    tx_event_flags_set(wake_, something_has_happened, TX_OR);
}
