// socket_transport.h: a client's TCP connection.
#pragma once

#include "common/network/http/transport.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/address.h"

class socket_transport final : public transport {
public:
    // Takes over the socket.
    explicit socket_transport(int socket);
    // Resets the connection, unless finish() has ended it.
    ~socket_transport() override;
    socket_transport(const socket_transport &) = delete;
    socket_transport &operator=(const socket_transport &) = delete;

    host_wait &host() override { return host_; }
    const host_wait &host() const { return host_; }
    int receive(std::span<char> buffer, std::uint32_t timeout_ticks) override;
    bool send(std::string_view data) override;
    void finish() override;
    socket_transport *socket() override { return this; }

    // Makes all calls fail from now on, also those that wait in other threads.
    void cancel();
    // The connection was reset, has timed out or was cancelled.
    bool is_broken() const { return is_broken_; }
    // The client sends no more. It may still read, and what it has sent may still be unread.
    bool has_client_closed() const { return has_client_closed_; }
    // Set by http_context when the client has closed and its request was read whole: either it has
    // left, or it only has no more to send and waits for the answer.
    bool may_have_left = false;

    int number() const { return socket_; }
    const tm_sockaddr &local_address() const { return local_address_; }
    const tm_sockaddr &client_address() const { return client_address_; }

private:
    static void on_socket_event(int socket, int events, void *self);
    bool wait_for(std::uint32_t event, std::uint32_t ticks);
    bool would_block(int result) const;

    const int socket_;
    tm_sockaddr local_address_;
    tm_sockaddr client_address_;
    tx_event_flags events_;
    bool is_broken_ = false;
    bool has_client_closed_ = false;
    bool is_finished_ = false;
    host_wait host_{host_stage::before_request};
};
