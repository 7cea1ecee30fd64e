// acl_wifi.cpp: the service commands with which a host connects the printer to Wi-Fi.
#include <algorithm>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "oem/brivan/common/wifi/wifi_setup.h"

namespace {

enum setup_reason : std::uint8_t {
    reason_none,
    reason_other,
    reason_network,  // there is no such network, or its name is too long
    reason_key,      // the network refuses the passphrase or the WEP key
    reason_timeout,
};

setup_reason acl_wifi_error_reason(wifi_setup_result result)
{
    switch (result) {
    case WIFI_SETUP_OK:
        return reason_none;
    case WIFI_SETUP_ERR_SSID:
    case WIFI_SETUP_ERR_NO_SUCH_SSID:
        return reason_network;
    case WIFI_SETUP_ERR_TIMEOUT:
        return reason_timeout;
    case WIFI_SETUP_ERR_BAD_PASSPHRASE:
    case WIFI_SETUP_ERR_BAD_WEP_KEY:
        return reason_key;
    default:
        return reason_other;
    }
}

int ACLWiFi(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    acl_wifi_setup_t setup{};
    setup_reason reason = reason_other;
    int bytes_read = pipe->read(pipe, &setup, sizeof setup, pipe_read_all);
    if (bytes_read == sizeof setup)
        reason = acl_wifi_error_reason(Wifi_sta_Setup(setup));
    else
        dbg_printf("ACLWiFi: Wrong number of bytes read, bytesRead=%d, abort\n", bytes_read);

    std::uint8_t *response = acl_build_response(acl_wifi_setup);
    response[acl_status_byte] = reason == reason_none;
    response[acl_results_offset] = reason;
    pipe->write(pipe, response, acl_block_size);
    return bytes_read == sizeof setup ? 0 : -1;
}

int acl_wifi_send_info(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    auto *info = new (mem_system) acl_wifi_info_t{};
    if (!info) {
        acl_send_status(pipe, acl_wifi_info, false);
        return 0;
    }
    wifi_intf_info_t settings = wifi_intf_get_info(WIFI_INTF_STA);
    info->is_connected = wifi_intf_get_sta_link_status() == Link_Connected;
    std::copy_n(settings.ssid, wifi_max_ssid, info->ssid);
    wifi_get_connected_bssid(info->bssid);
    info->sec_mode = settings.sec_mode;
    info->wep_auth_mode = settings.wep_auth_mode;
    pipe->write(pipe, acl_build_response(acl_wifi_info), acl_block_size);
    pipe->write(pipe, info, sizeof *info);
    return 0;
}

}  // namespace

void acl_wifi_init()
{
    acl_register_cmd(acl_wifi_setup, ACLWiFi, 0);
    acl_register_cmd(acl_wifi_info, acl_wifi_send_info, 0, acl_harmless);
}
