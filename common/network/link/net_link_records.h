// net_link_records.h: what the sources of the link layer share.
//
// Only the thread "netLink" changes states. Others read single fields, which needs no lock.
#pragma once

#include <array>
#include <span>
#include <string_view>

#include "common/network/link/net_link_logical.h"
#include "common/network/timers/net_timer.h"

enum net_link_state_t : std::uint8_t {
    NET_LINK_STATE_DOWN_DELAY,  // reported down; counts as up until that is confirmed
    NET_LINK_STATE_DOWN,
    NET_LINK_STATE_UP_DELAY,  // reported up; counts as down until that is confirmed
    NET_LINK_STATE_UP,
};

struct net_composite_link_t;

struct net_link_t {
    const net_link_config_row_t *config = nullptr;  // null: the slot is empty
    net_link_api_funcs_t api_funcs = {};
    net_composite_link_t *composite_link = nullptr;
    net_link_state_t state = NET_LINK_STATE_DOWN;
    bool reported_up = false;
    bool enabled = false;                                 // an exclusive link has been switched on
    net_timer_handle_t timer = NET_TIMER_INVALID_HANDLE;  // confirms a change

    const char *name() const { return config->name; }
    bool is_named(std::string_view text) const { return config && text == name(); }
    std::uint8_t priority() const { return config->priority; }
    bool is_exclusive() const { return config->flags & NET_LINK_FLAG_EXCLUSIVE; }
};

// A logical link.
struct net_composite_link_t {
    std::array<net_link_t *, NET_MAX_INTERFACES> members = {};  // the best first
    unsigned link_cnt = 0;
    net_link_t *priority_link_up = nullptr;  // the best that is up
    net_link_t *bound_link = nullptr;        // the one that the stack has opened
    net_link_event_func notify_func = nullptr;
    void *notify_data = nullptr;

    std::span<net_link_t *const> links() const { return {members.data(), link_cnt}; }
};

struct net_link_context {
    std::array<net_link_t, NET_MAX_INTERFACES> links;  // by index - 1
    std::array<net_composite_link_t, NET_MAX_INTERFACES> composite_links;
    bool enumerated = false;
};
extern net_link_context g_net_link_ctxt;

// Halts unless the handle names a logical link.
net_composite_link_t &net_link_composite(net_link_handle_t link_handle);
inline net_link_handle_t net_link_handle_of(const net_composite_link_t &composite_link)
{
    return static_cast<net_link_handle_t>(&composite_link - g_net_link_ctxt.composite_links.data());
}

// --- net_link_state.cpp

// Creates the mailbox, before any driver can report.
void net_link_state_init();
// Starts the thread, once all links are known.
void net_link_state_start();
// What drivers report to. `user_data` is their net_link_t.
void net_link_event_handler(net_link_event_t link_event, void *user_data);
