// dhcp_client.h: the DHCP and BOOTP client of one interface.
#pragma once

#include "kits/tcpip/addressing/dhcp_message.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {

class dhcp_client {
public:
    enum class protocol { dhcp, bootp };

    explicit dhcp_client(tm_interface &interface) : interface_{interface} {}

    // Does what tfDhcpUserStart() promises.
    int start(protocol chosen, tm_boot_callback callback);
    // Stops without telling the server or the callback.
    void stop();
    // Gives a DHCP lease back, and stops without telling the callback.
    void release();

    // Whether it was last started for that protocol.
    bool speaks(protocol asked) const { return protocol_ == asked; }
    std::optional<tm_boot_entry> lease(protocol asked) const;

    void receive(byte_span message, const tm_mac_addr &sender);
    void tick();

    // Defaults. The kit's user sets others with tfInterfaceSetOptions() and its like.
    struct {
        unsigned most_sends = 4;
        unsigned first_wait_s = 2;
        std::uint32_t requested_address = 0;
        dhcp_options options;
    } settings;

private:
    // In the order of a lease's life, so that states can be compared.
    enum class state { stopped, selecting, requesting, bound, renewing, rebinding };
    enum class receiver { server, everybody };

    bool has_lease() const { return state_ >= state::bound; }
    void begin_exchange(state next);
    void transmit();
    void send(const dhcp_request &request, receiver to);
    std::uint64_t retransmission_delay_ms() const;
    void take_answer(const dhcp_reply &reply, const tm_mac_addr &sender);
    void bind(const dhcp_reply &reply);
    void give_up(int result);
    void report(int result);

    tm_interface &interface_;
    protocol protocol_ = protocol::dhcp;
    tm_boot_callback callback_ = nullptr;
    state state_ = state::stopped;

    // The exchange that runs:
    std::uint32_t transaction_ = 0;
    std::uint64_t began_ms_ = 0;
    unsigned sends_ = 0;
    deadline retransmit_;

    tm_boot_entry entry_;       // the offer, then the lease
    tm_mac_addr server_mac_{};  // or that of the relay or router in between
    deadline renew_, rebind_, expire_;
};

}  // namespace tcpip
