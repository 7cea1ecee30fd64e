// stream_socket.h: a TCP socket, as a listener or as one end of a connection.
#pragma once

#include <deque>

#include "kits/tcpip/sockets/socket.h"
#include "kits/tcpip/stack/lwip.h"

namespace tcpip {

class stream_socket final : public socket {
public:
    explicit stream_socket(int family) : socket{family, TM_SOCK_STREAM} {}

    int bind(const tm_sockaddr &address) override;
    // Starts the attempt: -TM_EINPROGRESS.
    int connect(const tm_sockaddr &address) override;
    // -TM_EWOULDBLOCK until the attempt has ended.
    int connect_result() const;
    int send(byte_span data, const tm_sockaddr *to) override;
    int receive(std::span<std::uint8_t> buffer, bool peek, tm_sockaddr &from,
                tm_packet_info &info) override;
    int shutdown(tm_shutdown how);
    void close(bool reset) override;
    void apply_options() override;

    int listen(int backlog);
    // Gives the oldest waiting connection a number, and returns that. -TM_EWOULDBLOCK when none
    // waits.
    int accept();
    // Whether a further client may connect. If the backlog is full, and TM_TCP_DEFER_ACCEPT is set,
    // this resets the connection that has been silent for longest.
    bool make_room_for_client();

    int conditions() const override;
    std::size_t bytes_to_read() const override { return unread_; }
    std::size_t bytes_unacknowledged() const override;

    // The socket of one of lwIP's control blocks; null when it is closed or half open.
    static stream_socket *of(const tcp_pcb &pcb);

private:
    // The last two stay when the connection has failed or ended.
    enum class phase { unconnected, listening, connecting, connected };

    void attach(tcp_pcb *pcb);
    void detach();
    std::size_t room_to_send() const;
    void drop_read_bytes(std::size_t count);
    void open_window();

    // lwIP's callbacks.
    void on_accept(tcp_pcb *connection);
    void on_connected();
    void on_data(pbuf_owner data);
    void on_end_of_stream();
    void on_gone(err_t reason);

    // Whether tfAccept() may give it.
    bool may_be_accepted() const;
    void report_change(int events);

    tcp_pcb *pcb_ = nullptr;  // null before the bind, and once the connection has ended
    phase phase_ = phase::unconnected;
    bool peer_ended_ = false;
    bool read_shut_ = false;
    bool write_shut_ = false;

    std::deque<pbuf_owner> received_;
    std::size_t first_offset_ = 0;  // how much of the first of them has been read
    std::size_t unread_ = 0;

    std::size_t backlog_ = 0;
    std::deque<std::shared_ptr<stream_socket>> waiting_;
    stream_socket *listener_ = nullptr;  // while it waits there
};

}  // namespace tcpip
