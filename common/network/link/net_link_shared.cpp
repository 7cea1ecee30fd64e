// net_link_shared.cpp: the driver that the stack sees of a logical link with several links. It
// forwards to the one that is bound.
#include <utility>

#include "common/base/debug/assert.h"
#include "common/network/link/net_link_records.h"
#include "common/network/log/net_log.h"

namespace {

net_composite_link_t &composite_of(const tm_interface *interface)
{
    return net_link_composite(static_cast<net_link_handle_t>(tcpip_interface_word(interface)));
}

void log_binding(const char *function, const net_link_t &link)
{
    NET_LINK_LOG(LOG_INFO, "NET_LINK: %s: composite_enum=%d; bound_link=%s\n", function,
                 net_link_handle_of(*link.composite_link), link.name());
}

// The link may have gone down since the interface manager saw it up.
int net_link_shared_open(tm_interface *interface)
{
    net_composite_link_t &composite_link = composite_of(interface);
    net_link_t *link = composite_link.priority_link_up;
    if (composite_link.bound_link || !link)
        return -1;
    composite_link.bound_link = link;
    log_binding(__func__, *link);
    int result = link->api_funcs.open(interface);
    if (result != 0)
        composite_link.bound_link = nullptr;
    return result;
}

int net_link_shared_close(tm_interface *interface)
{
    net_link_t *link = std::exchange(composite_of(interface).bound_link, nullptr);
    if (!link)
        return -1;
    log_binding(__func__, *link);
    return link->api_funcs.close(interface);
}

int net_link_shared_send(tm_interface *interface, std::uint8_t *frame, int length, int last)
{
    const net_link_t *link = composite_of(interface).bound_link;
    return link ? link->api_funcs.send(interface, frame, length, last) : -1;
}

int net_link_shared_recv(tm_interface *interface, std::uint8_t **frame, int *length,
                         tm_driver_buffer **buffer, std::uint16_t *offload)
{
    const net_link_t *link = composite_of(interface).bound_link;
    return link ? link->api_funcs.recv(interface, frame, length, buffer, offload) : -1;
}

int net_link_shared_ioctl(tm_interface *interface, int flags, void *option, int length)
{
    if (const net_link_t *link = composite_of(interface).bound_link)
        return link->api_funcs.ioctl(interface, flags, option, length);
    NET_LINK_LOG(LOG_DEBUG, "xxxx %s error .....\n", __func__);
    return -1;
}

int net_link_shared_get_phys_addr(tm_interface *interface, std::uint8_t *phys_addr)
{
    const net_link_t *link = composite_of(interface).bound_link;
    return link ? link->api_funcs.get_phys_addr(interface, phys_addr) : -1;
}

}  // namespace

net_link_bindings_t net_link_get_bindings(net_link_handle_t link_handle)
{
    const net_composite_link_t &composite_link = net_link_composite(link_handle);
    if (composite_link.link_cnt == 1)
        return composite_link.members[0]->api_funcs;
    return {net_link_shared_open, net_link_shared_close, net_link_shared_send,
            net_link_shared_recv, net_link_shared_ioctl, net_link_shared_get_phys_addr};
}
