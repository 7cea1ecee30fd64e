/*
 * Wraps the requests that start, stop, reset and configure the network, each carried out by
 * wosl_request_ioctl(), whose status the two configuration functions return unchanged.
 */
#include "common/network/wifi/w5j2/access_point/uap_control.h"

int wosl_uap_bss_ctrl(dlan_interface &iface, std::uint32_t order)
{
    // Indexed by uap_order.
    constexpr wlan_request requests[] = {WLAN_REQ_BSS_START, WLAN_REQ_BSS_STOP, WLAN_REQ_UAP_RESET};
    // Keeps the index within the table, since callers may hand on a number from outside.
    if (order >= std::size(requests))
        return -EINVAL;
    dlan_request_rec request{requests[order], DLAN_SET};
    if (wosl_request_ioctl(iface, request) != 0)
        return -EFAULT;
    // Cleared only once the stop or reset has succeeded. A start doesn't touch the flag here.
    if (order != UAP_START)
        iface.bss_started = false;
    return 0;
}

int wosl_uap_set_config(dlan_interface &iface, const dlan_uap_bss_config_rec &config)
{
    dlan_request_rec request{WLAN_REQ_UAP_CONFIG, DLAN_SET};
    request.write(config);
    return wosl_request_ioctl(iface, request);
}

int wosl_uap_get_config(dlan_interface &iface, dlan_uap_bss_config_rec &config)
{
    dlan_request_rec request{WLAN_REQ_UAP_CONFIG, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    if (status == 0)
        config = request.read<dlan_uap_bss_config_rec>();
    return status;
}
