#include "common/network/wifi/w5j2/access_point/uap_control.h"

#include "common/network/wifi/w5j2/access_point/uap_requests.h"

int wosl_uap_bss_ctrl(dlan_interface &iface, std::uint32_t order)
{
    constexpr std::uint32_t requests[] = {UAP_REQUEST_START, UAP_REQUEST_STOP, UAP_REQUEST_RESET};
    if (order >= std::size(requests))
        return -EINVAL;
    if (order == UAP_RESET)
        wosl_join_wait_release();
    dlan_request_rec request{requests[order], DLAN_SET};
    if (wosl_request_ioctl(iface, request) != 0)
        return -EFAULT;
    if (order != UAP_START)
        iface.bss_started = false;
    return 0;
}

int wosl_uap_set_config(dlan_interface &iface, const dlan_uap_bss_config_rec &config)
{
    dlan_request_rec request{UAP_REQUEST_CONFIGURATION, DLAN_SET};
    request.write(config);
    return wosl_request_ioctl(iface, request);
}

int wosl_uap_get_config(dlan_interface &iface, dlan_uap_bss_config_rec &config)
{
    dlan_request_rec request{UAP_REQUEST_CONFIGURATION, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    if (status == 0)
        config = request.read<dlan_uap_bss_config_rec>();
    return status;
}
