// command_handlers.h: the private commands that are more than values in a request. Each function
// run_...() returns 0 or a negative error number.
#pragma once

#include <array>

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/ioctls/private_commands.h"

// The caller's values, of a command whose type is integers.
inline std::span<std::int32_t> integers_of(const wireless_request &request)
{
    return {static_cast<std::int32_t *>(request.data.pointer), request.data.length};
}

// Returns 0, or -EFAULT when the core or the module refuses.
inline int ask(dlan_interface &iface, dlan_request_rec &request)
{
    return wosl_request_ioctl(iface, request) == 0 ? 0 : -EFAULT;
}

// A rate by its number (see wlan_first_mcs_rate): one of 802.11b and 802.11g, MCS 0 to 7 or 32, or
// 255 for automatic.
constexpr bool is_rate_number(std::uint32_t value)
{
    constexpr std::uint32_t mcs_7 = wlan_first_mcs_rate + 7, mcs_32 = wlan_first_mcs_rate + 32;
    return value <= mcs_7 || value == mcs_32 || value == dlan_interface::automatic_rate;
}

// What WLAN_REQ_SLEEP_PERIOD takes, in ms. 0 and 255 stand for no sleep.
constexpr bool is_sleep_period(std::int32_t value)
{
    return value == 0 || (value >= 10 && value <= 60) || value == 255;
}

// control_commands.cpp
int run_version(dlan_interface &, wireless_request &);
int run_warm_reset(dlan_interface &, wireless_request &);
int run_usb_suspend(dlan_interface &, wireless_request &);
int run_disconnect(dlan_interface &, wireless_request &, const private_command &);
int run_rate(dlan_interface &, wireless_request &);
int run_radio(dlan_interface &, wireless_request &);
int run_reassociation(dlan_interface &, wireless_request &);
int run_wps_session(dlan_interface &, wireless_request &);
int run_bss_type(dlan_interface &, wireless_request &);
int run_nothing(dlan_interface &, wireless_request &);
constexpr std::size_t statistics_text_size = 512;  // room for the text that it returns
int run_statistics(dlan_interface &, wireless_request &);

// radio_commands.cpp
int run_tx_power(dlan_interface &, wireless_request &);
int run_signal(dlan_interface &, wireless_request &);
int run_heartbeat(dlan_interface &, wireless_request &);
int run_bands(dlan_interface &, wireless_request &);
int run_clock(dlan_interface &, wireless_request &);
int run_ht_setting(dlan_interface &, wireless_request &, const private_command &);
int run_host_sleep(dlan_interface &, wireless_request &, const private_command &);
int run_power_save(dlan_interface &, wireless_request &, const private_command &);
// Sets or gets conditions, pin and delay of WLAN_REQ_HOST_SLEEP: see dlan_host_sleep. Returns 0 or
// -EFAULT.
int request_host_sleep(dlan_interface &iface, dlan_op action, bool apply,
                       std::array<std::uint32_t, 3> &words);

// text_commands.cpp
int run_passphrase(dlan_interface &, wireless_request &);
int run_ad_hoc_key(dlan_interface &, wireless_request &);
int run_ip_address(dlan_interface &, wireless_request &);

// record_commands.cpp
int run_record(dlan_interface &, wireless_request &, const private_command &);
int run_arp_filter(dlan_interface &, wireless_request &);
int run_eeprom(dlan_interface &, wireless_request &);
int run_add_stream(dlan_interface &, wireless_request &);
int run_delete_stream(dlan_interface &, wireless_request &);
int run_send_frame(dlan_interface &, wireless_request &);

// scan_commands.cpp
int run_user_scan(dlan_interface &, wireless_request &);
int run_scan_table(dlan_interface &, wireless_request &);
