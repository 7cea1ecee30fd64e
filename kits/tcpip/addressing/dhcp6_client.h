// dhcp6_client.h: the DHCPv6 client of one interface.
//
// It takes the first server that offers an address, and sends releases and declines only once.
#pragma once

#include "kits/tcpip/addressing/dhcp6_message.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {

class dhcp6_client {
public:
    static constexpr std::uint16_t client_port = 546;

    explicit dhcp6_client(tm_interface &interface) : interface_{interface} {}

    // It solicits as soon as the link-local address is ready.
    void start();
    // Stops without telling the server or the callback.
    void abandon();
    // Gives the addresses back, stops, and reports that.
    void release();
    // Tells the server that another station uses this leased address. Stops, and reports that, when
    // no other one is left.
    void decline(const tm_in6_addr &address);

    std::optional<tm_6_boot_entry> lease() const;

    void receive(byte_span message, const tm_in6_addr &sender);
    void tick();

    tm_6_dhcp_callback callback = nullptr;
    dhcp6_wishes wishes;

private:
    // In the order of a lease's life, so that states can be compared.
    enum class state { stopped, starting, soliciting, requesting, bound, renewing, rebinding };

    bool has_lease() const { return state_ >= state::bound; }
    void start_over();
    void begin_exchange(state next);
    void transmit();
    void retransmit();
    void send(dhcp6_request request);
    void give_back(dhcp6_type how, std::vector<tm_in6_addr> addresses);
    std::vector<tm_in6_addr> addresses() const;
    void take_reply(const dhcp6_reply &reply);
    void set_lease_times(const dhcp6_reply &reply);
    void report(tm_6_dhcp_event event);

    tm_interface &interface_;
    state state_ = state::stopped;

    // The exchange that runs:
    std::uint32_t transaction_ = 0;
    std::uint64_t began_ms_ = 0;
    unsigned sends_ = 0;
    deadline next_send_;

    duid server_;
    tm_6_boot_entry entry_;  // the offer, then the lease
    deadline renew_, rebind_, expire_;
};

}  // namespace tcpip
