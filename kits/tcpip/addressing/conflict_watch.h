// conflict_watch.h: ARP probes, announcements, and the watch for other users of an IPv4 address.
#pragma once

#include <map>

#include "kits/tcpip/ipv4.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {

class conflict_watch {
public:
    explicit conflict_watch(tm_interface &interface) : interface_{interface} {}

    // These do what tfUseCollisionDetection(), tfCancelCollisionDetection() and
    // tfUserStartArpSend() promise.
    int watch(std::uint32_t address, tm_collision_callback callback);
    int cancel(std::uint32_t address);
    int start_probes(std::uint32_t address, unsigned count, std::uint32_t interval_ms,
                     std::uint32_t total_ms);
    // Ends all watches and probes, without reports.
    void stop();

    // Another station has sent an ARP packet with these addresses.
    void inspect(std::uint32_t sender, std::uint32_t target);
    // Sends the probes that are due, and reports on those whose time is over.
    void tick();

private:
    struct probes {
        unsigned left;
        std::uint32_t interval_ms;
        deadline next, end;
    };

    void send_probe(std::uint32_t address, probes &running);
    void report(std::uint32_t address, int result);

    tm_interface &interface_;
    std::map<std::uint32_t, tm_collision_callback> watches_;
    std::map<std::uint32_t, probes> probes_;
};

bool is_in_arp_cache(tm_interface &interface, std::uint32_t address);

}  // namespace tcpip
