#include "common/devices/usb_host/usb_host_app.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/usb_host/usb_host.h"

namespace {

const usb_host_config_t *usb_config;

void handle_device(rtu_device *device, std::uint8_t event)
{
    if (event == RTU_DEVICE_ATTACHED)
        usb_host_device_attached(device);
    else
        usb_host_device_removed(device);
    usb_wlan_device_callback(device, event);
}

}  // namespace

int usb_host_app_init()
{
    usb_host_events_init();
    RTURegisterCallback(handle_device);
    ontime_config(&usb_config);  // also switches the host's clocks on
    DBG_ASSERT(NULL != usb_config);
    DBG_ASSERT(0 != usb_config->num_hosts);
    DBG_ASSERT(NULL != usb_config->block_config);
    for (std::uint32_t host = 0; host < usb_config->num_hosts; ++host) {
        const usb_host_block_t &block = usb_config->block_config[host];
        rtu_ehci_start(block.base, block.interrupt, 0);
    }
    usb_host_register_commands();
    return 0;
}

const usb_host_config_t &usb_host_config()
{
    return *usb_config;
}
