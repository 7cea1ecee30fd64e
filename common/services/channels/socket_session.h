// socket_session.h: gives data from a TCP connection to the parsers, through a network I/O channel.
#pragma once

#include <cstdint>
#include <limits>

#include "common/base/memory/memory.h"
#include "common/network/sockets/tcp_service.h"
#include "common/services/channels/net_io.h"
#include "kits/kernel/kernel.h"

class socket_session {
public:
    static constexpr std::uint64_t until_closed = std::numeric_limits<std::uint64_t>::max();

    struct options {
        pipe_type type = e_Print;
        std::uint64_t length = until_closed;  // of the data, in bytes
        std::uint32_t copies = 0;             // 0: as the document says
        bool sends_answers = false;           // otherwise the parsers' replies are dropped
    };

    socket_session(tcp_client &client, const options &chosen);
    ~socket_session();
    socket_session(const socket_session &) = delete;
    socket_session &operator=(const socket_session &) = delete;

    // Waits for a channel, and returns when the parsers have finished with the data. Their pages
    // may still be printing. False when there was no memory for a session.
    bool run();
    // Cancels what hasn't been printed yet.
    void cancel();

    // After run(): the printer is being switched off, and nobody had cancelled the data before.
    bool was_interrupted() const;

    // How many bytes of `length` the parsers haven't read.
    std::uint64_t unread() const { return options_.length - received_; }

private:
    int receive(void *buffer, std::uint32_t size, std::uint32_t *timeout_ms);
    void on_event(net_io_session_event_t event);
    void send_answers(int flags);
    void wake();

    tcp_client &client_;
    options options_;
    net_io_session *session_ = nullptr;
    tx_event_flags wake_;
    std::uint64_t received_ = 0;
    bool was_active_ = false;
    bool is_over_ = false;

    mem_owner<std::uint8_t> answer_;  // the one that is being sent
    std::uint32_t answer_length_ = 0;
    std::uint32_t answer_sent_ = 0;
};
