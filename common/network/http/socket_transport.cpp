/*
 * Turns a socket that never blocks into calls that wait for a limited time. Each call first tries
 * the socket, and only when that would block does it sleep on the event flags, which the socket's
 * callback or cancel() sets; then it tries again. The callback moves no data, it only notes the
 * connection's state and wakes the threads. A broken connection ends the loops of both directions,
 * and whether finish() was called decides if the destructor closes or resets.
 */
#include "common/network/http/socket_transport.h"

#include "common/network/http/timing.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t may_receive = 0x1;
constexpr std::uint32_t may_send = 0x2;

// Finds clients that vanish while their request waits, say for paper.
constexpr int probe_after_seconds = 120;

}  // namespace

socket_transport::socket_transport(int socket) : socket_{socket}
{
    host_.hold(host_places::web_connection);
    tx_event_flags_create(events_, "http socket");
    tfGetSockName(socket_, &local_address_);
    tfGetPeerName(socket_, &client_address_);
    tfSetSockOpt(socket_, TM_TCP_NODELAY, 1);
    tfSetSockOpt(socket_, TM_SO_KEEPALIVE, probe_after_seconds);
    tfRegisterSocketCB(socket_, on_socket_event,
                       TM_CB_RECV | TM_CB_WRITE_READY | TM_CB_REMOTE_CLOSE | TM_CB_SOCKET_ERROR,
                       this);
}

socket_transport::~socket_transport()
{
    // Comes first, because the callback uses this object and its event flags, which are deleted
    // below.
    tfRegisterSocketCB(socket_, nullptr, 0);
    if (is_finished_)
        tfClose(socket_);
    else
        tfAbort(socket_);
    tx_event_flags_delete(events_);
}

void socket_transport::on_socket_event(int, int events, void *self)
{
    auto &stream = *static_cast<socket_transport *>(self);
    if (events & TM_CB_REMOTE_CLOSE)
        stream.has_client_closed_ = true;
    if (events & TM_CB_SOCKET_ERROR)
        stream.is_broken_ = true;
    // Sets both flags whatever has happened, so a reader and a writer both wake and learn the
    // outcome from the socket. The states above are set before, so that a woken thread finds them.
    tx_event_flags_set(stream.events_, may_receive | may_send, TX_OR);
}

void socket_transport::cancel()
{
    is_broken_ = true;
    tx_event_flags_set(events_, may_receive | may_send, TX_OR);
}

bool socket_transport::wait_for(std::uint32_t event, std::uint32_t ticks)
{
    // With no time left, receive() has still tried the socket once.
    if (ticks == 0)
        return false;
    host_.begin();
    std::uint32_t actual;
    // The flag is cleared as it is taken. One set between the failed try and this wait is still
    // there, so no wake-up is lost; an outdated one costs just another try.
    const tx_status status = tx_event_flags_get(events_, event, TX_OR_CLEAR, &actual, ticks);
    host_.end();
    return status == TX_SUCCESS;
}

bool socket_transport::would_block(int result) const
{
    return result < 0 && tfGetSocketError(socket_) == TM_EWOULDBLOCK;
}

int socket_transport::receive(std::span<char> buffer, std::uint32_t timeout_ticks)
{
    // One deadline for the whole call, so wake-ups without data don't prolong it.
    http_deadline deadline{timeout_ticks};
    while (!is_broken_) {
        int length =
            tfRecv(socket_, buffer.data(), static_cast<int>(buffer.size()), TM_MSG_DONTWAIT);
        if (length > 0) {
            host_.count_came(static_cast<std::size_t>(length));
            return length;
        }
        if (!would_block(length))
            break;
        if (!wait_for(may_receive, deadline.left()))
            return timed_out;
    }
    return ended;
}

bool socket_transport::send(std::string_view data)
{
    while (!data.empty() && !is_broken_) {
        int length = tfSend(socket_, data.data(), static_cast<int>(data.size()), TM_MSG_DONTWAIT);
        if (length > 0) {
            host_.count_taken(static_cast<std::size_t>(length));
            // The socket may take only a part: of 1000 bytes it takes 600, and the loop goes on
            // with the other 400.
            data.remove_prefix(static_cast<std::size_t>(length));
        } else if (!would_block(length) || !wait_for(may_send, host_.ticks_left())) {
            // A part may be out already, so nothing sensible can follow on this connection. This
            // ends the loop and makes later calls fail too.
            cancel();
        }
    }
    return data.empty();
}

// A socket that is closed with unread input resets the connection, and the client may then lose the
// answer. So the input is read until the client closes too.
void socket_transport::finish()
{
    is_finished_ = true;
    tfShutdown(socket_, TM_SHUT_WR);
    http_deadline deadline{http_linger_ticks};
    char ignored[4096];
    while (!deadline.has_passed() && receive(ignored, deadline.left()) > 0) {
    }
}
