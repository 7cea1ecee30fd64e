// scripted_link_fixture.h: link drivers without hardware, whose events a test reports.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "common/network/interface/net_iface.h"
#include "common/network/link/net_link.h"
#include "common/network/link/net_link_driver.h"

// What the drivers were asked, such as "WLAN enable".
inline std::vector<std::string> link_requests;

template <const char *name>
class scripted_link {
public:
    static void report(net_link_event_t event) { handler_(event, user_data_); }

    static int init(net_link_api_funcs_t *api)
    {
        api->open = [](tm_interface *) { return note("open"); };
        api->close = [](tm_interface *) { return note("close"); };
        api->send = [](tm_interface *, std::uint8_t *, int, int) { return -1; };
        api->recv = [](auto...) { return -1; };
        api->ioctl = ioctl;
        api->get_phys_addr = [](tm_interface *, std::uint8_t *address) {
            std::ranges::copy(net_mac_address{0x02, 0, 0, 0, 0, std::uint8_t(name[0])}, address);
            return 0;
        };
        api->event_register = [](net_link_event_func handler, void *user_data) {
            handler_ = handler;
            user_data_ = user_data;
        };
        return 0;
    }

private:
    static int note(const char *request)
    {
        link_requests.push_back(std::string{name} + " " + request);
        return 0;
    }
    static int ioctl(tm_interface *, int flags, void *, int)
    {
        switch (flags) {
        case NET_LINK_IOCTL_ENABLE:
            return note("enable");
        case NET_LINK_IOCTL_DISABLE:
            return note("disable");
        case NET_LINK_IOCTL_DOWN_ACK:
            return note("down ack");
        default:
            return 0;
        }
    }

    static inline net_link_event_func handler_;
    static inline void *user_data_;
};

using scripted_ethernet = scripted_link<net_link_name_ethernet>;
using scripted_wlan = scripted_link<net_link_name_wlan>;
using scripted_uap = scripted_link<net_link_name_uap>;

// As in a printer with Ethernet and Wi-Fi.
inline constexpr net_link_config_row_t scripted_links[] = {
    {.name = net_link_name_ethernet,
     .priority = 0,
     .flags = NET_LINK_FLAG_DOWN_DELAY,
     .composite_link_enum = net_iface_main_slot,
     .init = scripted_ethernet::init},
    {.name = net_link_name_wlan,
     .priority = 1,
     .flags = NET_LINK_FLAG_EXCLUSIVE,
     .composite_link_enum = net_iface_main_slot,
     .init = scripted_wlan::init},
    {.name = net_link_name_uap,
     .priority = 254,
     .flags = 0,
     .composite_link_enum = net_iface_access_point_slot,
     .init = scripted_uap::init},
};
