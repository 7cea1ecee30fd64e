#include "testing/lan_host.h"

#include <algorithm>

#include "kits/kernel/start.h"
#include "kits/tcpip/ipv4.h"
#include "machine/core/core.h"
#include "testing/loopback.h"

lan_host::lan_host(const char *name, const tm_mac_addr &mac, machine::cable &cable)
    : mac_{mac}, cable_{cable}, interface_{tfAddInterface(name, driver(), nullptr)}
{
    tcpip_set_interface_word(interface_, reinterpret_cast<std::uintptr_t>(this));
    while (cable_.waiting())
        cable_.take();
    cable_.on_arrival([this] {
        machine::interrupt([this] {
            tx_irq_enter();
            tcpip_notify_recv_isr(interface_, 1);
            tx_irq_leave();
        });
    });
    start_test_thread([this] {
        for (;;) {
            tfWaitReceiveInterface(interface_);
            tfRecvInterface(interface_);
        }
    });
}

void lan_host::configure(const char *address) const
{
    tfOpenInterface(interface_);
    tfFinishOpenInterface(interface_, tfInetAddr(address), tm_ipv4(255, 255, 255, 0));
}

lan_host &lan_host::of(tm_interface *interface)
{
    return *reinterpret_cast<lan_host *>(tcpip_interface_word(interface));
}

tm_driver lan_host::driver()
{
    auto send = [](tm_interface *self, std::uint8_t *frame, int length, int) {
        of(self).cable_.transmit({frame, static_cast<std::size_t>(length)});
        tcpip_send_complete(self);
        return 0;
    };
    auto recv = [](tm_interface *self, std::uint8_t **frame, int *length, tm_driver_buffer **,
                   std::uint16_t *) {
        lan_host &host = of(self);
        if (!host.cable_.waiting())
            return -1;
        host.received_ = host.cable_.take();
        *frame = host.received_.data();
        *length = static_cast<int>(host.received_.size());
        return 0;
    };
    auto ioctl = [](tm_interface *self, int request, void *option, int length) {
        auto *list = static_cast<tm_mac_addr *>(option);
        if (request == TM_DEV_SET_MCAST_LIST)
            of(self).multicast_filter_.assign(list, list + length);
        return 0;
    };
    auto get_phys_addr = [](tm_interface *self, std::uint8_t *address) {
        std::ranges::copy(of(self).mac_, address);
        return 0;
    };
    auto succeed = [](tm_interface *) { return 0; };
    return {.open = succeed,
            .close = succeed,
            .send = send,
            .recv = recv,
            .ioctl = ioctl,
            .get_phys_addr = get_phys_addr};
}
