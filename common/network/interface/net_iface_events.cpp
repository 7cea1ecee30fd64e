// net_iface_events.cpp: the observers of the interfaces.
#include <limits>

#include "common/base/memory/memory.h"
#include "common/network/interface/net_iface_ctxt.h"
#include "common/network/threads/net_thread.h"

struct net_iface_event_node {
    net_iface_event_node *next;
    std::uint64_t serial;  // decreases along the list
    const net_iface_ctxt *iface;
    std::uint32_t event_mask;
    net_iface_event_cb callback;
    std::uintptr_t user_data;
};

namespace {

struct {
    tx_mutex lock;
    net_iface_event_node *newest = nullptr;
    std::uint64_t registrations = 0;
} observers;

// A walk remembers only a serial number, so a callback may remove any node.
std::optional<net_iface_event_node> next_observer(const net_iface_ctxt &iface, std::uint32_t events,
                                                  std::uint64_t older_than)
{
    mutex_guard guard{observers.lock};
    for (const net_iface_event_node *node = observers.newest; node; node = node->next) {
        if (node->serial < older_than && node->iface == &iface && node->event_mask & events)
            return *node;
    }
    return std::nullopt;
}

}  // namespace

void net_iface_events_init()
{
    net_check_created("NET", "g_net_ctxt mutex",
                      tx_mutex_create(observers.lock, "netdrvrCtxt", true));
}

net_iface_event_node *net_iface_register_event_cb(unsigned index, std::uint32_t event_mask,
                                                  net_iface_event_cb callback,
                                                  std::uintptr_t user_data)
{
    DBG_ASSERT(callback);
    const net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface)
        return nullptr;
    mutex_guard guard{observers.lock};
    auto *node = new (mem_system) net_iface_event_node{
        observers.newest, observers.registrations++, iface, event_mask, callback, user_data};
    DBG_ASSERT(node);
    observers.newest = node;
    return node;
}

int net_iface_unregister_event_cb(net_iface_event_node *node)
{
    if (!node)
        return NET_IFACE_OK;
    mutex_guard guard{observers.lock};
    for (net_iface_event_node **link = &observers.newest; *link; link = &(*link)->next) {
        if (*link == node) {
            *link = node->next;
            mem_delete(node);
            return NET_IFACE_OK;
        }
    }
    return NET_IFACE_NOT_FOUND;
}

void net_iface_notify_event(const net_iface_ctxt &iface, std::uint32_t events)
{
    std::uint64_t older_than = std::numeric_limits<std::uint64_t>::max();
    while (auto node = next_observer(iface, events, older_than)) {
        node->callback(events & node->event_mask, node->user_data);
        older_than = node->serial;
    }
}
