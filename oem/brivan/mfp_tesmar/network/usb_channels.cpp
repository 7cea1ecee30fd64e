#include "oem/brivan/mfp_tesmar/network/usb_channels.h"

#include <initializer_list>

#include "common/devices/usb/usb_device.h"
#include "common/network/http/http_usb.h"
#include "common/network/http/timing.h"
#include "common/system/platform/platform.h"

namespace {

// A host needn't end a request of whole packets with an empty one, so only the first byte is waited
// for.
int read_channel(void *handle, void *buffer, std::uint32_t size, std::uint32_t timeout_ticks)
{
    auto interface = static_cast<usb_handle>(handle);
    int first = usb_dev_intf_read(interface, buffer, 1, timeout_ticks);
    if (first <= 0)
        return first == usb_timed_out ? 0 : first;
    int more = usb_dev_intf_read(interface, static_cast<char *>(buffer) + 1, size - 1, 0);
    return more < 0 ? more : 1 + more;
}

int write_channel(void *handle, void *buffer, std::uint32_t size)
{
    return usb_dev_intf_answer(static_cast<usb_handle>(handle), buffer, size, http_stall_ticks());
}

}  // namespace

bool usb_device_offers_http()
{
    return plat_net_supported() || plat_wifi_supported();
}

void usb_channels_init()
{
    for (usb_interface_id id : {usb_id_http, usb_id_ipp_a, usb_id_ipp_b, usb_id_ipp_d}) {
        if (usb_handle handle =
                id == usb_id_http ? usb_http_get_handle(id) : usb_ipp_get_handle(id))
            http_usb_serve({id, handle, read_channel, write_channel});
    }
}
