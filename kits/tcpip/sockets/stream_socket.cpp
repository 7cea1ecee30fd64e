/*
 * Implements a stream socket on top of lwIP's callback interface. Calls from a program act on the
 * control block in pcb_ and return a byte count, a socket number, zero or a negative TM_ error
 * without waiting; lwIP's callbacks change the same fields and report events. phase_ only moves
 * forward, so a null pcb_ in the connecting or connected phase means that the attempt or the
 * connection is over. A listener owns its new connections in waiting_ until accept() hands one
 * out. Received data stays queued in lwIP's own buffers, and the window reopens only as it is read
 * or discarded, which holds a fast sender back.
 */
#include "kits/tcpip/sockets/stream_socket.h"

#include <algorithm>
#include <utility>

#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/sockets/tcp_limits.h"
#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {
namespace {

constexpr int smallest_buffer = 2 * TCP_MSS;
constexpr u32_t keepalive_interval_ms = 10'000;
constexpr u32_t keepalive_probes = 6;

stream_socket &socket_at(void *argument)
{
    return *static_cast<stream_socket *>(argument);
}

// Brings any requested size into the supported range: 0, 1 or a negative number gives 2 * TCP_MSS,
// and more than TCP_WND gives TCP_WND.
std::size_t buffer_size(int option)
{
    return static_cast<std::size_t>(std::clamp(option, smallest_buffer, TCP_WND));
}

}  // namespace

stream_socket *stream_socket::of(const tcp_pcb &pcb)
{
    // A half-open connection carries its listener's argument.
    return pcb.state == SYN_RCVD ? nullptr : static_cast<stream_socket *>(pcb.callback_arg);
}

// --- setting up

int stream_socket::bind(const tm_sockaddr &address)
{
    if (int result = claim(address); result < 0)
        return result;
    // Only an IPv6 socket without a fixed address that also speaks IPv4 gets lwIP's "any" type,
    // which lets one control block take both families.
    bool is_dual = is_wildcard(local) && family == TM_AF_INET6 && speaks(TM_AF_INET);
    ip_addr_t own = is_dual ? ip_addr_any_type : to_lwip(local);
    tcp_pcb *pcb = tcp_new_ip_type(own.type);
    if (!pcb)
        return -TM_ENOBUFS;
    ip_set_option(pcb, SOF_REUSEADDR);  // claim() has checked for conflicts
    attach(pcb);
    return -result_of(tcp_bind(pcb, &own, local.port));
}

int stream_socket::listen(int backlog)
{
    if (phase_ != phase::unconnected && phase_ != phase::listening)
        return -TM_EISCONN;
    // A backlog of zero or less counts as 1. Calling this again on a listener changes only the
    // backlog.
    backlog_ = static_cast<std::size_t>(std::max(backlog, 1));
    if (phase_ == phase::listening)
        return 0;
    if (!pcb_) {
        if (int result = bind({}); result < 0)
            return result;
    }

    // With the option, lwIP would refuse a second listener even on another interface.
    ip_reset_option(pcb_, SOF_REUSEADDR);
    tcp_pcb *listener = tcp_listen(pcb_);
    if (!listener)
        return -TM_ENOBUFS;
    // tcp_listen() has freed the block it was given and returned a smaller one, which keeps the
    // callback argument. The phase has to change before apply_options() runs, since that stops
    // short of the missing fields by looking at it.
    pcb_ = listener;
    phase_ = phase::listening;
    // lwIP shares a port between two blocks only if both carry this option, and accepted
    // connections inherit it from the listener. It lets the port be bound again while they live.
    ip_set_option(pcb_, SOF_REUSEADDR);
    tcp_accept(pcb_, [](void *self, tcp_pcb *connection, err_t error) -> err_t {
        if (error == ERR_OK)
            socket_at(self).on_accept(connection);
        return error;
    });
    apply_options();
    return 0;
}

int stream_socket::accept()
{
    if (phase_ != phase::listening)
        return -TM_EINVAL;
    const auto first = std::ranges::find_if(waiting_, &stream_socket::may_be_accepted);
    if (first == waiting_.end())
        return -TM_EWOULDBLOCK;
    // Checked before anything leaves the queue, so that the connection goes on waiting if there is
    // no number for it.
    if (!has_free_number())
        return -TM_EMFILE;
    std::shared_ptr<stream_socket> accepted = std::move(*first);
    waiting_.erase(first);
    accepted->listener_ = nullptr;
    return enter_socket(std::move(accepted));
}

// Without TM_TCP_DEFER_ACCEPT every waiting connection qualifies. With it, being writable doesn't
// count: there has to be data, an end of stream or an error, so a client that has left again
// qualifies too.
bool stream_socket::may_be_accepted() const
{
    return !options[TM_TCP_DEFER_ACCEPT] || conditions() & ~TM_CB_WRITE_READY;
}

bool stream_socket::make_room_for_client()
{
    if (waiting_.size() < backlog_)
        return true;
    // They stand in the order of their connections.
    const auto silent = std::ranges::find_if(waiting_, [](const auto &each) {
        return each->options[TM_TCP_DEFER_ACCEPT] && each->unread_ == 0;
    });
    // When nobody is silent, the new client is turned away rather than one that has sent data.
    // Silent means without unread bytes, so a connection that has already ended without a word
    // also gives up its place.
    if (silent == waiting_.end())
        return false;
    (*silent)->close(true);
    waiting_.erase(silent);
    return true;
}

int stream_socket::connect(const tm_sockaddr &address)
{
    // A failed attempt leaves the phase at connecting with no control block, so a further call
    // gets -TM_EISCONN. The socket can't be used for a second attempt.
    if (phase_ != phase::unconnected)
        return phase_ == phase::connecting && pcb_ ? -TM_EALREADY : -TM_EISCONN;
    if (is_wildcard(address) || is_multicast(address) || address.port == 0)
        return -TM_EADDRNOTAVAIL;
    if (!is_wildcard(local) && local.family != address.family)
        return -TM_EAFNOSUPPORT;
    if (!route_to(address, device))
        return -TM_ENETUNREACH;
    if (!pcb_) {
        if (int result = bind({}); result < 0)
            return result;
    }

    make_room_for_connection();
    ip_addr_t peer = to_lwip(address);
    // lwIP calls this only on success. A refusal or a timeout arrives through tcp_err() in
    // on_gone(), and connect_result() picks the error up from there.
    err_t error = tcp_connect(pcb_, &peer, address.port, [](void *self, tcp_pcb *, err_t) -> err_t {
        socket_at(self).on_connected();
        return ERR_OK;
    });
    if (error != ERR_OK)
        return -result_of(error);
    phase_ = phase::connecting;
    // tcp_connect() has chosen the address if the socket was bound to none in particular, so it is
    // read back here.
    local = from_lwip(pcb_->local_ip, pcb_->local_port);
    return -TM_EINPROGRESS;
}

int stream_socket::connect_result() const
{
    if (phase_ == phase::connected)
        return 0;
    return pcb_ ? -TM_EWOULDBLOCK : -options[TM_SO_ERROR];
}

void stream_socket::attach(tcp_pcb *pcb)
{
    pcb_ = pcb;
    tcp_arg(pcb, this);
    // A null buffer is lwIP's sign that the peer has ended its stream. Otherwise the buffer now
    // belongs to pbuf_owner, and ERR_OK tells lwIP not to offer it again.
    tcp_recv(pcb, [](void *self, tcp_pcb *, pbuf *data, err_t) -> err_t {
        if (data)
            socket_at(self).on_data(pbuf_owner{data});
        else
            socket_at(self).on_end_of_stream();
        return ERR_OK;
    });
    tcp_sent(pcb, [](void *self, tcp_pcb *, u16_t) -> err_t {
        report(socket_at(self), TM_CB_WRITE_READY);
        return ERR_OK;
    });
    tcp_err(pcb, [](void *self, err_t reason) { socket_at(self).on_gone(reason); });
    apply_options();
}

// lwIP finishes the connection alone, and frees it without notice.
void stream_socket::detach()
{
    // Cleared first, so that the socket counts as having no connection whatever lwIP does with the
    // block afterwards.
    tcp_pcb *pcb = std::exchange(pcb_, nullptr);
    tcp_arg(pcb, nullptr);
    // A listener's block has no room for the three callbacks below.
    if (pcb->state == LISTEN)
        return;
    tcp_recv(pcb, nullptr);
    tcp_sent(pcb, nullptr);
    tcp_err(pcb, nullptr);
}

void stream_socket::apply_options()
{
    if (!pcb_)
        return;
    tcp_bind_netif(pcb_, device ? &device->lwip : nullptr);
    pcb_->ttl = static_cast<u8_t>(options[TM_IP_TTL]);
    if (phase_ == phase::listening)
        return;  // a listener's control block lacks the fields below

    if (options[TM_TCP_NODELAY])
        tcp_nagle_disable(pcb_);
    else
        tcp_nagle_enable(pcb_);
    if (options[TM_SO_KEEPALIVE])
        ip_set_option(pcb_, SOF_KEEPALIVE);
    else
        ip_reset_option(pcb_, SOF_KEEPALIVE);
    // The option holds the idle time in seconds, and zero turns probing off: 60 becomes 60'000 ms.
    pcb_->keep_idle = static_cast<u32_t>(options[TM_SO_KEEPALIVE] * ms_per_second);
    pcb_->keep_intvl = keepalive_interval_ms;
    pcb_->keep_cnt = keepalive_probes;
}

// --- data

std::size_t stream_socket::bytes_unacknowledged() const
{
    // snd_buf shrinks as data is queued and grows as it is acknowledged, so the difference also
    // includes bytes that haven't been sent yet.
    return pcb_ && phase_ == phase::connected ? TCP_SND_BUF - pcb_->snd_buf : 0;
}

std::size_t stream_socket::room_to_send() const
{
    // lwIP refuses a write that needs more places than its queue has left, so a few stay free.
    if (!pcb_ || phase_ != phase::connected || tcp_sndqueuelen(pcb_) + 2 >= TCP_SND_QUEUELEN)
        return 0;
    std::size_t size = buffer_size(options[TM_SO_SNDBUF]);
    // The option may have been lowered below what is already under way; the minimum then gives 0
    // instead of wrapping around.
    return size - std::min(size, bytes_unacknowledged());
}

int stream_socket::send(byte_span data, const tm_sockaddr *)
{
    if (options[TM_SO_ERROR])
        return -options[TM_SO_ERROR];
    if (phase_ != phase::connected)
        return phase_ == phase::connecting ? -TM_EWOULDBLOCK : -TM_ENOTCONN;
    if (write_shut_ || !pcb_)
        return -TM_EPIPE;
    if (data.empty())
        return 0;

    // lwIP takes all or nothing, and small segments may fill its queue before the bytes do.
    for (auto length = static_cast<u16_t>(std::min(data.size(), room_to_send())); length != 0;
         length /= 2) {
        // A refused write is tried again with half the length, for example 8000, 4000, 2000 bytes,
        // until one fits or the length reaches 0. The copy lets the caller reuse its buffer at
        // once, and the result may be less than was asked for.
        if (tcp_write(pcb_, data.data(), length, TCP_WRITE_FLAG_COPY) == ERR_OK) {
            tcp_output(pcb_);
            return length;
        }
    }
    return -TM_EWOULDBLOCK;
}

int stream_socket::receive(std::span<std::uint8_t> buffer, bool peek, tm_sockaddr &from,
                           tm_packet_info &)
{
    from = remote.value_or(tm_sockaddr{});
    // Bytes that have arrived are handed out before an end or an error is told, so a reset doesn't
    // hide what came before it.
    if (unread_ == 0) {
        if (peer_ended_ || read_shut_)
            return 0;
        if (options[TM_SO_ERROR])
            return -options[TM_SO_ERROR];
        bool may_come = phase_ == phase::connected || phase_ == phase::connecting;
        return may_come ? -TM_EWOULDBLOCK : -TM_ENOTCONN;
    }

    std::size_t copied = 0, offset = first_offset_;
    for (auto piece = received_.begin(); piece != received_.end() && copied < buffer.size();
         ++piece, offset = 0) {
        // Only the first buffer can be partly read; the loop sets the offset to 0 for the later
        // ones.
        std::size_t length = std::min((*piece)->tot_len - offset, buffer.size() - copied);
        copied += pbuf_copy_partial(piece->get(), &buffer[copied], static_cast<u16_t>(length),
                                    static_cast<u16_t>(offset));
    }
    if (!peek)
        drop_read_bytes(copied);
    return static_cast<int>(copied);
}

void stream_socket::drop_read_bytes(std::size_t count)
{
    unread_ -= count;
    first_offset_ += count;
    // With buffers of 500 and 300 bytes and 100 already read, dropping 600 makes the offset 700.
    // The first buffer goes, and the offset becomes 200 within the second.
    while (!received_.empty() && first_offset_ >= received_.front()->tot_len) {
        first_offset_ -= received_.front()->tot_len;
        received_.pop_front();
    }
    open_window();
}

// Offers the peer the free part of the receive buffer. A window is never taken back, so a small
// buffer takes effect only once the first window, of 64 KiB, is used up.
void stream_socket::open_window()
{
    if (!pcb_ || phase_ != phase::connected)
        return;
    std::size_t size = buffer_size(options[TM_SO_RCVBUF]);
    // Also keeps the subtraction below from wrapping. With a size of 8192, 1000 bytes unread and a
    // window of 5000, the peer is offered 2192 more.
    if (unread_ + pcb_->rcv_wnd >= size)
        return;
    tcp_recved(pcb_, static_cast<u16_t>(size - unread_ - pcb_->rcv_wnd));

    // lwIP announces growth only from four segments on, which a small buffer may never reach.
    u32_t announced = pcb_->rcv_ann_right_edge - pcb_->rcv_nxt;
    // Announces once the window is more than twice what the peer knows of: with 1000 known, from
    // 2001 on. If the peer knows of none, any opening is told, so it doesn't sit waiting.
    if (pcb_->rcv_ann_wnd > 2 * announced) {
        tcp_ack_now(pcb_);
        tcp_output(pcb_);
    }
}

int stream_socket::conditions() const
{
    const bool has_client = std::ranges::any_of(waiting_, &stream_socket::may_be_accepted);
    // A socket shut for writing counts as writable, so that a waiter wakes up and learns of
    // -TM_EPIPE from send().
    return (has_client ? TM_CB_ACCEPT : 0) | (unread_ != 0 ? TM_CB_RECV : 0) |
           (room_to_send() != 0 || write_shut_ ? TM_CB_WRITE_READY : 0) |
           (peer_ended_ || read_shut_ ? TM_CB_REMOTE_CLOSE : 0) |
           (options[TM_SO_ERROR] ? TM_CB_SOCKET_ERROR : 0);
}

// --- the end

int stream_socket::shutdown(tm_shutdown how)
{
    if (phase_ != phase::connected)
        return -TM_ENOTCONN;
    if (how != TM_SHUT_WR) {
        read_shut_ = true;
        // Discards what is unread and so reopens the window. on_data() drops whatever follows.
        drop_read_bytes(unread_);
    }
    if (how != TM_SHUT_RD && !write_shut_) {
        write_shut_ = true;
        if (pcb_)
            tcp_shutdown(pcb_, false, true);
    }
    report(*this, 0);
    return 0;
}

void stream_socket::close(bool reset)
{
    // Clients that nobody has accepted are reset, whatever the listener itself is asked to do.
    for (const auto &connection : std::exchange(waiting_, {}))
        connection->close(true);
    tcp_pcb *pcb = pcb_;
    if (!pcb)
        return;
    // Has to come before tcp_abort(), which would otherwise call on_gone() for a socket that is
    // being closed.
    detach();
    if (phase_ == phase::connected && reset)
        return tcp_abort(pcb);
    // lwIP would answer unread data with a reset, and so lose what is still to be sent.
    if (phase_ == phase::connected)
        pcb->rcv_wnd = TCP_WND_MAX(pcb);
    tcp_close(pcb);
}

// --- lwIP's callbacks

void stream_socket::on_accept(tcp_pcb *connection)
{
    stream_socket &accepted = *waiting_.emplace_back(std::make_shared<stream_socket>(family));
    accepted.is_accepted = true;
    accepted.options = options;
    // The timeouts set on a listener are for accept(), so a connection doesn't inherit them.
    accepted.options[TM_SO_RCVTIMEO] = accepted.options[TM_SO_SNDTIMEO] = 0;
    accepted.device = device;
    accepted.local = from_lwip(connection->local_ip, connection->local_port);
    accepted.listener_ = this;
    // Options and device must be in place by now, because attach() applies them. listener_ must be
    // set before on_connected(), which reports to it.
    accepted.attach(connection);
    accepted.on_connected();
}

void stream_socket::report_change(int events)
{
    report(*this, events);
    // Deferred connections reach the listener this way: the connect alone doesn't qualify them,
    // but the first data does.
    if (listener_ && may_be_accepted())
        report(*listener_, TM_CB_ACCEPT);
}

void stream_socket::on_connected()
{
    phase_ = phase::connected;
    remote = from_lwip(pcb_->remote_ip, pcb_->remote_port);
    report_change(TM_CB_CONNECT_COMPLT | TM_CB_WRITE_READY);
}

void stream_socket::on_data(pbuf_owner data)
{
    // lwIP would delay the acknowledgement by up to 250 ms, which stalls a sender in slow start or
    // with Nagle's algorithm.
    tcp_ack_now(pcb_);
    // Discarded bytes are given back to the window at once, or the peer would stall on a stream
    // that nobody reads.
    if (read_shut_) {
        tcp_recved(pcb_, data->tot_len);
        return;
    }
    unread_ += data->tot_len;
    received_.push_back(std::move(data));
    report_change(TM_CB_RECV);
}

void stream_socket::on_end_of_stream()
{
    peer_ended_ = true;
    // Both directions are finished, so lwIP can see the block through its last states alone.
    // Otherwise pcb_ stays, since this end may still send.
    if (write_shut_)
        detach();
    report_change(TM_CB_REMOTE_CLOSE);
}

// lwIP has freed the control block.
void stream_socket::on_gone(err_t reason)
{
    pcb_ = nullptr;
    if (reason == ERR_CLSD)
        return;  // both ends have closed in order
    // A reset during the attempt means that nobody listens there. lwIP reports a timeout as an
    // abort like others, so in_timers() tells the two apart.
    if (reason == ERR_RST && phase_ == phase::connecting)
        options[TM_SO_ERROR] = TM_ECONNREFUSED;
    else
        options[TM_SO_ERROR] = in_timers() ? TM_ETIMEDOUT : result_of(reason);
    report_change(TM_CB_SOCKET_ERROR);
}

}  // namespace tcpip
