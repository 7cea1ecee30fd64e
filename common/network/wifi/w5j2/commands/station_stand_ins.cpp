// Stands for ../station and ../data until they are there. They replace this file.
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {
bool build_action(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(byte_reader{order.data}.le16());
    if (order.code == WLAN_CMD_TX_RATE_CONFIG)
        body.fill(32);
    if (order.code == WLAN_CMD_HT_SETTINGS)
        body.fill(2);
    return true;
}
constexpr dlan_command_row rows[] = {{WLAN_CMD_TX_RATE_CONFIG, build_action, nullptr},
                                     {WLAN_CMD_TX_BUFFER, build_action, nullptr},
                                     {WLAN_CMD_HT_SETTINGS, build_action, nullptr},
                                     {WLAN_CMD_PS_MODE, build_action, nullptr}};
}  // namespace
void wlan_station_reset() {}
std::span<const dlan_command_row> wlan_station_commands()
{
    return rows;
}
int wlan_ops_sta_handle_request(dlan_priv_rec &, dlan_request_rec &)
{
    return 0;
}
void wlan_ops_sta_process_event(dlan_priv_rec &) {}
int wlan_region_apply()
{
    return 0;
}
void wlan_host_sleep_activated(dlan_priv_rec &, bool) {}
void wlan_host_sleep_wake_check() {}
void wlan_reset_power_state()
{
    dlan_adapter.power_state = DLAN_AWAKE;
}
void wlan_sleep_confirm_response(byte_span) {}
void wlan_data_reset() {}
std::span<const dlan_command_row> wlan_data_commands()
{
    return {};
}
void dlan_accept_tx_frame(dlan_buffer frame)
{
    wosl_send_done(std::move(frame), -1);
}
bool wlan_has_queued_frames(const dlan_priv_rec &)
{
    return false;
}
void wlan_dispatch_rx(dlan_buffer) {}
void wlan_write_complete(dlan_buffer, int) {}
bool wlan_bypass_idle()
{
    return true;
}
bool wlan_wmm_all_idle()
{
    return true;
}
void wlan_bypass_send() {}
void wlan_wmm_drain() {}
void wlan_send_last_null_frame() {}
