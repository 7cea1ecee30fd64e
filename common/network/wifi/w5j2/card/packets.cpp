// packets.cpp: Ethernet frames between the Wi-Fi layer and the driver's core. Each is copied once,
// so that the core can put the module's descriptor before it.
#include <algorithm>

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/commands/commands.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr int longest_frame = 1518;

// The upper bits of an IPv4 frame's type of service; 0 for other frames.
std::uint8_t priority_of(byte_span frame)
{
    byte_reader in{frame};
    bool is_ipv4 = eth_read_type(in) == ETH_TYPE_IPV4;
    in.skip(1);  // version and header length
    return is_ipv4 ? static_cast<std::uint8_t>(in.u8() >> 5) : 0;
}

}  // namespace

int wosl_hard_start_xmit(std::uint8_t vif, std::uint8_t *frame, int length, void *context)
{
    if (dlan_adapter.removed || vif >= dlan_interfaces || length <= 0 || length > longest_frame) {
        ++dlan_interface_of(vif).stats.tx_dropped;
        wifi_intf_tx_done(frame, length, context);
        return 0;
    }
    dlan_buffer buffer =
        wlan_alloc_buffer(static_cast<std::size_t>(length), dlan_tx_headroom, DLAN_DATA);
    std::copy_n(frame, length, buffer->data().begin());
    buffer->flags = DLAN_OS_OWNED;
    buffer->if_index = vif;
    buffer->priority = priority_of(buffer->data());
    buffer->arrived_tick = tx_time_get();
    buffer->upper_frame = frame;
    buffer->upper_length = length;
    buffer->upper_context = context;
    dlan_accept_tx_frame(std::move(buffer));
    dlan_run_main_loop();
    return 0;
}

void wosl_send_done(dlan_buffer buffer, int status)
{
    dlan_statistics &stats = dlan_interface_of(buffer->if_index).stats;
    if (status == 0) {
        ++stats.tx_packets;
        stats.tx_bytes += static_cast<std::uint32_t>(buffer->upper_length);
    } else {
        ++stats.tx_errors;
    }
    if (buffer->upper_frame)
        wifi_intf_tx_done(buffer->upper_frame, buffer->upper_length, buffer->upper_context);
}

int wosl_receive_frame(dlan_priv_rec &priv, byte_span frame)
{
    dlan_statistics &stats = dlan_interface_of(priv.if_index).stats;
    std::uint8_t *buffer;
    int size;
    void *context;
    wifi_intf_get_rx_buffer(&buffer, &size, &context);
    if (!buffer || frame.size() > static_cast<std::size_t>(size)) {
        ++stats.rx_dropped;
        if (buffer)
            wifi_intf_free_rx_buffer(context);
        return -1;
    }
    ++stats.rx_packets;
    stats.rx_bytes += static_cast<std::uint32_t>(frame.size());
    std::ranges::copy(frame, buffer);
    wifi_intf_rx(priv.if_index, buffer, static_cast<int>(frame.size()), context);
    return 0;
}
