// slirp_host.h: libslirp on a host thread of its own. It turns frames into the host's socket calls
// and back, without privileges.
//
// Its network is 10.0.2.0/24: 10.0.2.2 is this computer and the router, 10.0.2.3 its DNS server.
// The object must stay until the program ends.
#pragma once

#include <atomic>
#include <mutex>
#include <poll.h>

#include "machine/network/packets.h"

struct Slirp;

namespace machine {

struct port_forward {
    int socket;  // at a port of this computer; one for TCP listens
    bool is_udp;
    std::uint16_t printer_port;
};

class slirp_host {
public:
    static constexpr const char *mask = "255.255.255.0";
    static constexpr const char *host_address = "10.0.2.2";
    static constexpr const char *dns_address = "10.0.2.3";
    static constexpr const char *printer_address = "10.0.2.15";

    // `deliver` is called on the core's host thread.
    explicit slirp_host(cable::frame_handler deliver);

    // Only before start(). The socket stays the caller's. Returns false, with errno, when the host
    // lets the program open no further socket.
    bool forward(const port_forward &wanted);
    void start();

    void send(frame_view sent);
    // While this is off, as at first, clients of the forwards wait in the host's queues.
    void admit_clients(bool admit);

private:
    void wake() const;
    bool is_forward(const pollfd &listed) const;
    bool has_room() const;
    void drop_silent_client() const;
    // Lists what to poll, and returns for how many milliseconds: then libslirp wants its next turn.
    std::uint32_t list_descriptors();
    // Keeps the forwards from being polled while clients aren't admitted or have no room. In the
    // latter case, a silent client has to go.
    void hold_back_clients();
    void run_once();

    cable::frame_handler deliver_;
    Slirp *slirp_;
    int wake_up_;
    std::atomic<bool> admits_clients_ = false;

    std::mutex lock_;
    std::vector<frame> from_printer_;  // under the lock

    // For libslirp's thread, and before start() for forward().
    std::vector<frame> to_printer_;
    std::vector<pollfd> descriptors_;
    std::vector<int> forward_descriptors_;
    bool may_lack_room_ = true;  // for the next client; has_room() is only asked then
};

}  // namespace machine
