// net_link_logical.h: logical links, for the interface manager.
//
// Each interface has one logical link, which is made of one or more real ones. The link layer
// debounces what their drivers report, and chooses the best link that is up.
#pragma once

#include <span>

#include "common/network/link/net_link.h"
#include "common/network/link/net_link_driver.h"

// A logical link, by the slot of its interface.
using net_link_handle_t = int;
constexpr net_link_handle_t NET_LINK_INVALID_HANDLE = -1;

constexpr int NET_LINK_DUPLICATE_NAME = -13;

// Starts the drivers and the thread "netLink". Needs the network timers. A link whose driver fails
// is left out. Returns 0, or NET_LINK_DUPLICATE_NAME: then no link ever comes up.
int net_link_init(std::span<const net_link_config_row_t> rows);

// The logical link after that one. NET_LINK_INVALID_HANDLE gives the first, and comes after the
// last.
net_link_handle_t net_link_get_next_logical_link(net_link_handle_t link_handle);

// The driver for the stack. If it stands for several links, it serves the one that was active when
// it was opened. It finds them by the handle, which the caller has to store in the stack's
// interface with tcpip_set_interface_word().
net_link_bindings_t net_link_get_bindings(net_link_handle_t link_handle);

// `notify_func` runs in "netLink" with no lock held. NET_LINK_EVENT_RESET also means that another
// link has taken over. A logical link has one such function.
void net_link_register_notify(net_link_handle_t link_handle, net_link_event_func notify_func,
                              void *user_data);

// Whether a link has gone up or down, and waits for a timer to confirm it.
bool net_link_is_changing();

// The index of the best link that is up, or 0.
unsigned net_link_get_active_link(net_link_handle_t link_handle);
inline bool net_link_is_up(net_link_handle_t link_handle)
{
    return net_link_get_active_link(link_handle) != 0;
}
