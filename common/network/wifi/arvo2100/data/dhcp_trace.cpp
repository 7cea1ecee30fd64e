#include "common/network/wifi/arvo2100/data/dhcp_trace.h"

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/kernel.h"

namespace {

// Offsets in the Ethernet frame. The log calls the BOOTP operation "MsgType", and the DHCP message
// type, which is the first option's value, "opt".
constexpr std::size_t ethernet_type = 12, ip_source = 26, bootp_operation = 42, magic = 278,
                      message_type = 284;
constexpr std::uint32_t dhcp_magic = 0x63825363;

std::uint32_t last_sent, last_received;  // in ms

std::uint32_t be32_at(byte_span frame, std::size_t offset)
{
    return byte_reader{frame.subspan(offset)}.be32();
}

bool is_dhcp(byte_span frame)
{
    return frame.size() > message_type &&
           byte_reader{frame.subspan(ethernet_type)}.be16() == ETH_TYPE_IPV4 &&
           be32_at(frame, magic) == dhcp_magic;
}

void log(const char *direction, byte_span frame)
{
    byte_span from = frame.subspan(ip_source, 4), to = frame.subspan(ip_source + 4, 4);
    WIFI_LOG(LOG_INFO, "arvo: %s DHCP len=%d\n", direction, static_cast<int>(frame.size()));
    WIFI_LOG(LOG_INFO, "arvo: %s DHCP from %d.%d.%d.%d to %d.%d.%d.%d, MsgType: %d, opt %d\n",
             direction, from[0], from[1], from[2], from[3], to[0], to[1], to[2], to[3],
             frame[bootp_operation], frame[message_type]);
}

}  // namespace

void arvo_trace_sent(byte_span ethernet)
{
    if (!is_dhcp(ethernet))
        return;
    log("Send", ethernet);
    last_sent = tx_time_get() * TX_MSEC_PER_TICK;
    WIFI_LOG(LOG_INFO, "[%d] arvo: reply interval=%d ms\n", last_sent, last_sent - last_received);
}

void arvo_trace_received(byte_span ethernet)
{
    if (!is_dhcp(ethernet))
        return;
    log("Recv", ethernet);
    last_received = tx_time_get() * TX_MSEC_PER_TICK;
}
