#include "common/network/wifi/arvo2100/data/dhcp_trace.h"

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/dhcp_options.h"

namespace {

// Offsets in the Ethernet frame. The log calls the BOOTP operation "MsgType", and the DHCP message
// type, which is the first option's value, "opt".
constexpr std::size_t ethernet_type = 12, ip_source = 26, bootp_operation = 42, cookie = 278,
                      message_type = 284;

std::uint32_t received_at_ms;

bool is_dhcp(byte_span frame)
{
    return frame.size() > message_type &&
           byte_reader{frame.subspan(ethernet_type)}.be16() == ETH_TYPE_IPV4 &&
           byte_reader{frame.subspan(cookie)}.be32() == dhcp_magic_cookie;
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
    std::uint32_t now_ms = tx_time_get() * TX_MSEC_PER_TICK;
    WIFI_LOG(LOG_INFO, "[%d] arvo: reply interval=%d ms\n", now_ms, now_ms - received_at_ms);
}

void arvo_trace_received(byte_span ethernet)
{
    if (!is_dhcp(ethernet))
        return;
    log("Recv", ethernet);
    received_at_ms = tx_time_get() * TX_MSEC_PER_TICK;
}
