// tcp_service.h: a TCP port with a switch, and a thread for each of its clients.
//
// Clients beyond the limit wait in the listen backlog. Then one that has kept the printer waiting
// for too long loses its connection (host_patience.h). Switching the service off closes the port;
// connections that were accepted go on.
#pragma once

#include <cstdint>
#include <list>

#include "common/system/pipes/host_patience.h"
#include "kits/kernel/kernel.h"

struct tcp_client {
    int socket;
    host_wait wait{host_stage::until_closed};
    // `serve` sets this while the parsers read what the client sends. It then counts, not `wait`.
    const host_wait *parsers_wait = nullptr;
    // `serve` sets this when the client's job was given up. The connection is then reset, since
    // nothing else tells the client.
    bool has_lost_job = false;

    // What client_threads.h needs.
    int number() const { return socket; }
    const host_wait &host() const { return parsers_wait ? *parsers_wait : wait; }
};

struct tcp_service_definition {
    const char *name;
    const char *client_thread_name;
    std::uint16_t port;
    std::size_t most_clients;
    bool (*is_enabled)();
    host_place *place;  // what each client holds, and others may want
    // Runs in the client's thread. The socket is closed afterwards. It may be shut down meanwhile.
    void (*serve)(tcp_client &client);
};

class tcp_service {
public:
    // The definition isn't copied, and must outlive the service.
    void start(const tcp_service_definition &definition);
    // Has the switch read again. Never waits.
    void update();

private:
    struct client : tcp_client {
        tcp_service *service;
        tx_thread thread;
        bool is_leaving = false;
        bool is_done = false;
    };

    void run();
    void follow_switch();
    bool has_waiting_client() const;
    void end_client();
    void accept_clients();

    const tcp_service_definition *definition_ = nullptr;
    tx_thread thread_;
    tx_event_flags wake_;
    int listening_ = -1;
    // Never destroyed: its threads exist until the program ends.
    std::list<client> &clients_ = *new std::list<client>;
};
