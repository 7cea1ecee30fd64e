// usb_host.cpp: where the USB host is that the Wi-Fi module is on. Switches its clocks on.
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/config/usb_config.h"
#include "kits/board/bus.h"

int ontime_config(const usb_host_config_t **config)
{
    static constexpr std::uint32_t clock_gates = 0xF8000040;
    static constexpr std::uint32_t host_clocks = 3u << 30;
    static constexpr usb_host_block_t block = {.interrupt = 5, .base = 0xFC001100};
    static constexpr usb_host_config_t hosts = {.num_hosts = 1, .block_config = &block};
    DBG_ASSERT(NULL != config);
    bus_write_bits(clock_gates, host_clocks, host_clocks);
    *config = &hosts;
    usb_wifi_host_select(0);
    usb_host_wifi_pwr_init();
    return OK;
}
