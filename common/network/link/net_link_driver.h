// net_link_driver.h: what the link layer expects of a link's driver, and how the product lists its
// links.
#pragma once

#include <cstdint>
#include <span>

#include "kits/tcpip/interface.h"

// What a driver reports to the link layer, and the link layer to the interface manager.
enum net_link_event_t : std::uint8_t {
    NET_LINK_EVENT_DOWN_PENDING = 1,  // the link is about to go down
    NET_LINK_EVENT_DOWN,
    NET_LINK_EVENT_UP,
    NET_LINK_EVENT_RESET,  // still up, but perhaps to another network
};
// Called in a thread, never in an interrupt. It may keep a driver waiting for a second.
using net_link_event_func = void (*)(net_link_event_t event, void *user_data);

// The bits of a driver's `ioctl`. It ignores those that mean nothing to it. The first three come
// from the link layer, with a null interface. The others are those of kits/tcpip/interface.h.
constexpr int NET_LINK_IOCTL_ENABLE = 0x0002;    // switch an exclusive link on
constexpr int NET_LINK_IOCTL_DISABLE = 0x0004;   // and off
constexpr int NET_LINK_IOCTL_DOWN_ACK = 0x0008;  // nobody needs the link: it may go down now
constexpr int NET_LINK_IOCTL_TX_RECLAIM = TM_DEV_SEND_COMPLETE;
constexpr int NET_LINK_IOCTL_MCAST_LIST = TM_DEV_SET_MCAST_LIST;
constexpr int NET_LINK_IOCTL_RECV_OFFLOAD = TM_DEV_RECV_OFFLOAD;

// What the TCP/IP stack calls. `get_phys_addr` must work without an interface.
using net_link_bindings_t = tm_driver;

struct net_link_api_funcs_t : net_link_bindings_t {
    // The driver reports nothing before this call.
    void (*event_register)(net_link_event_func handler, void *user_data);
};

// The link is switched on only while no better one is up.
constexpr std::uint32_t NET_LINK_FLAG_EXCLUSIVE = 1 << 0;
// A loss of the link counts only when it lasts 2.2 s.
constexpr std::uint32_t NET_LINK_FLAG_DOWN_DELAY = 1 << 1;

// A link of this priority is never chosen.
constexpr std::uint8_t NET_LINK_PRIORITY_NEVER = 255;

struct net_link_config_row_t {
    const char *name;
    std::uint8_t priority;  // the lowest is preferred
    std::uint32_t flags;
    std::uint8_t composite_link_enum;              // the slot of the interface that it serves
    int (*init)(net_link_api_funcs_t *api_funcs);  // starts the driver; returns 0 or -1
};

// Returns the links that the machine has, in rows that stay valid. The product defines this.
std::span<const net_link_config_row_t> net_link_config_init();
