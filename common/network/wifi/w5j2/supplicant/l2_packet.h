// l2_packet.h: EAPOL frames to and from the W5J2's interfaces.
#pragma once

#include <functional>

#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/w5j2/supplicant/event_loop.h"

// An open socket hands the frames that come to `receive`, for as long as it lives. Only the thread
// that runs the loop may use it.
class l2_packet_t {
public:
    using receiver = std::function<void(const wifi_address &source, byte_span eapol)>;

    // `interface_name` is "dlan0" or "uap0"; `own` its address.
    l2_packet_t(event_loop &loop, const char *interface_name, const wifi_address &own,
                receiver receive);
    ~l2_packet_t();
    l2_packet_t(const l2_packet_t &) = delete;
    l2_packet_t &operator=(const l2_packet_t &) = delete;

    bool is_open() const { return socket_ >= 0; }
    // Sends an Ethernet frame with this content. Returns its length, or -1.
    int send(const wifi_address &to, byte_span eapol) const;

private:
    void take_frame();

    event_loop &loop_;
    const wifi_address own_;
    const receiver receive_;
    const int socket_;
};
