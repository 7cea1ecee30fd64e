// Stands for ../access_point and ../ioctls until they are there. They replace this file.
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"
namespace {
constexpr dlan_command_row rows[] = {
    {0x00B0,
     [](dlan_priv_rec &, const dlan_command_order &order, byte_writer &body) {
         body.le16(order.action);
         return true;
     },
     nullptr}};
}
std::span<const dlan_command_row> wlan_uap_commands()
{
    return rows;
}
int wlan_uap_request_entry(dlan_priv_rec &, dlan_request_rec &)
{
    return 0;
}
std::uint16_t wlan_uap_init_commands(dlan_priv_rec &priv)
{
    return wlan_issue_command(priv, {.code = 0x00B0}) == DLAN_PENDING ? 0x00B0 : 0;
}
void wlan_ops_uap_process_event(dlan_priv_rec &) {}
int wosl_wireless_request(dlan_interface &, std::uint32_t, wireless_request &)
{
    return -1;
}
int wosl_private_request(dlan_interface &, std::uint32_t, wireless_request &)
{
    return -1;
}
int bss_configure(const wifi_intf_info_t &)
{
    return -1;
}
int send_bss_ctl_ioctl(std::uint32_t)
{
    return -1;
}
