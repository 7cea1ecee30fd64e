/*
 * Carries EAPOL frames over a raw socket. The constructor opens the socket and registers
 * take_frame() with the loop, which calls it when a frame waits; it strips the Ethernet header and
 * passes the source and the rest to the receiver. send() puts such a header in front.
 */
#include "common/network/wifi/w5j2/supplicant/l2_packet.h"

#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::size_t longest_frame = 2300;

}  // namespace

l2_packet_t::l2_packet_t(event_loop &loop, const char *interface_name, const wifi_address &own,
                         receiver receive)
    : loop_{loop}, own_{own}, receive_{std::move(receive)},
      socket_{raw_socket_open(wifi_eapol_type)}
{
    if (!is_open())
        return;
    if (raw_socket_setsockopt(socket_, interface_name) != 0)
        WIFI_LOG(LOG_WARNING, "Failed to bind to interface: %s\n", interface_name);
    loop_.add_read_sock(
        socket_, [](void *self) { static_cast<l2_packet_t *>(self)->take_frame(); }, this);
}

l2_packet_t::~l2_packet_t()
{
    if (!is_open())
        return;
    // Comes before the close, so that the loop neither selects on a closed socket nor calls an
    // object that is gone.
    loop_.remove_read_sock(socket_);
    raw_socket_close(socket_);
}

int l2_packet_t::send(const wifi_address &to, byte_span eapol) const
{
    std::vector<std::uint8_t> ethernet(wifi_ethernet_header + eapol.size());
    byte_writer out{ethernet};
    out.bytes(to);
    out.bytes(own_);
    out.be16(wifi_eapol_type);
    out.bytes(eapol);
    return raw_socket_send(socket_, ethernet);
}

void l2_packet_t::take_frame()
{
    std::vector<std::uint8_t> frame(longest_frame);
    int length = raw_socket_recv(socket_, frame);
    if (length < 0) {
        WIFI_LOG(LOG_WARNING, "***l2PacketRECV:-- FAILED.....\n");
        return;
    }
    byte_reader in{byte_span{frame}.first(static_cast<std::size_t>(length))};
    in.skip(6);  // the destination
    wifi_address source = wifi_read_address(in);
    in.skip(2);  // the type, which the socket has checked
    // A frame shorter than the 14 bytes of the header ends here without a word.
    if (!in.failed())
        receive_(source, in.rest());
}
