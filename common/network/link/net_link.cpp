// net_link.cpp: finds the links, groups them, and answers questions about them.
#include "common/network/link/net_link.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/network/link/net_link_records.h"
#include "common/network/link/portal/netlink_portal.h"
#include "common/network/log/net_log.h"
#include "common/network/wifi/wifi_intf.h"

net_link_context g_net_link_ctxt;

namespace {

const net_link_t *find_link(unsigned link_index)
{
    if (link_index == 0 || link_index > NET_MAX_INTERFACES)
        return nullptr;
    const net_link_t &link = g_net_link_ctxt.links[link_index - 1];
    return link.config ? &link : nullptr;
}

const net_link_t *net_link_lookup_by_name(std::string_view name)
{
    auto &links = g_net_link_ctxt.links;
    auto link = std::ranges::find_if(links, [=](const net_link_t &l) { return l.is_named(name); });
    return link == links.end() ? nullptr : &*link;
}

bool is_reported_up(std::string_view name)
{
    const net_link_t *link = net_link_lookup_by_name(name);
    return link && link->reported_up;
}

void join_composite_link(net_link_t &link)
{
    unsigned composite_link_enum = link.config->composite_link_enum;
    DBG_ASSERT(composite_link_enum < NET_MAX_INTERFACES);
    net_composite_link_t &composite = g_net_link_ctxt.composite_links[composite_link_enum];
    for (const net_link_t *cur : composite.links())
        DBG_ASSERT(link.priority() != cur->priority());
    link.composite_link = &composite;
    composite.members[composite.link_cnt++] = &link;
    std::ranges::sort(composite.members.begin(), composite.members.begin() + composite.link_cnt, {},
                      &net_link_t::priority);
}

void start_link(net_link_t &link, const net_link_config_row_t &row)
{
    DBG_ASSERT(row.init);
    if (row.init(&link.api_funcs) != 0) {
        NET_LINK_LOG(LOG_ERR,
                     "NET_LINK: #############################################\n%s link init "
                     "failed!\n#############################################\n",
                     row.name);
        return;
    }
    const net_link_api_funcs_t &api_funcs = link.api_funcs;
    DBG_ASSERT(api_funcs.event_register && api_funcs.open && api_funcs.close && api_funcs.send &&
               api_funcs.recv && api_funcs.ioctl && api_funcs.get_phys_addr);
    link.config = &row;
    join_composite_link(link);
    api_funcs.event_register(net_link_event_handler, &link);
    NET_LINK_LOG(LOG_INFO, "NET_LINK: %s link init complete\n", row.name);
}

int net_link_enumerate_links(std::span<const net_link_config_row_t> rows)
{
    DBG_ASSERT(rows.size() <= NET_MAX_INTERFACES);
    for (unsigned link_enum = 0; link_enum < rows.size(); ++link_enum) {
        const net_link_config_row_t &row = rows[link_enum];
        if (net_link_lookup_by_name(row.name)) {
            NET_LINK_LOG(LOG_ERR, "NET_LINK: Name \"%s\" already exists for link enum %d!\n",
                         row.name, link_enum);
            return NET_LINK_DUPLICATE_NAME;
        }
        start_link(g_net_link_ctxt.links[link_enum], row);
    }
    return 0;
}

}  // namespace

int net_link_init(std::span<const net_link_config_row_t> rows)
{
    DBG_ASSERT(!g_net_link_ctxt.enumerated);
    net_link_state_init();
    int result = net_link_enumerate_links(rows);
    g_net_link_ctxt.enumerated = true;
    if (result == 0)
        net_link_state_start();
    netlink_portal_init();
    return result;
}

// --- logical links

net_composite_link_t &net_link_composite(net_link_handle_t link_handle)
{
    DBG_ASSERT(static_cast<unsigned>(link_handle) < NET_MAX_INTERFACES);
    net_composite_link_t &composite_link = g_net_link_ctxt.composite_links[link_handle];
    DBG_ASSERT(composite_link.link_cnt > 0);
    return composite_link;
}

net_link_handle_t net_link_get_next_logical_link(net_link_handle_t link_handle)
{
    DBG_ASSERT(g_net_link_ctxt.enumerated);
    for (unsigned next = link_handle + 1; next < NET_MAX_INTERFACES; ++next) {
        if (g_net_link_ctxt.composite_links[next].link_cnt > 0)
            return static_cast<net_link_handle_t>(next);
    }
    return NET_LINK_INVALID_HANDLE;
}

void net_link_register_notify(net_link_handle_t link_handle, net_link_event_func notify_func,
                              void *user_data)
{
    DBG_ASSERT(notify_func);
    net_composite_link_t &composite_link = net_link_composite(link_handle);
    DBG_ASSERT(!composite_link.notify_func);
    composite_link.notify_func = notify_func;
    composite_link.notify_data = user_data;
}

bool net_link_is_changing()
{
    return std::ranges::any_of(g_net_link_ctxt.links, [](const net_link_t &link) {
        return link.state == NET_LINK_STATE_UP_DELAY || link.state == NET_LINK_STATE_DOWN_DELAY;
    });
}

unsigned net_link_get_active_link(net_link_handle_t link_handle)
{
    const net_link_t *link = net_link_composite(link_handle).priority_link_up;
    return link ? static_cast<unsigned>(link - g_net_link_ctxt.links.data()) + 1 : 0;
}

// --- single links

int net_link_get_name(unsigned link_index, char *name, std::size_t size)
{
    const net_link_t *link = find_link(link_index);
    str_copy(name, size, link ? link->name() : "");
    return link ? 0 : NET_LINK_NOT_FOUND;
}

int net_link_get_phys_addr(unsigned link_index, std::uint8_t *phys_addr, std::size_t count)
{
    std::fill_n(phys_addr, count, 0);
    const net_link_t *link = find_link(link_index);
    if (!link)
        return NET_LINK_NOT_FOUND;
    net_mac_address address;
    if (link->api_funcs.get_phys_addr(nullptr, address.data()) == 0)
        std::copy_n(address.begin(), std::min(count, address.size()), phys_addr);
    return 0;
}

int net_link_name_to_enum(const char *name)
{
    std::string_view text = name;
    if (text == net_link_name_ethernet)
        return 0;
    return text == net_link_name_wlan ? 1 : -1;
}

bool net_link_get_ethernet_state()
{
    return is_reported_up(net_link_name_ethernet);
}

bool net_link_get_wlan_state()
{
    return is_reported_up(net_link_name_wlan);
}

bool net_link_get_uap_state()
{
    return is_reported_up(net_link_name_uap);
}

bool net_link_is_connected()
{
    if (net_link_get_ethernet_state())
        return true;
    if (int clients = wifi_intf_get_uap_client_count(); clients > 0) {
        NET_LINK_LOG(LOG_DEBUG, "NET_LINK: got WiFi AP link num=%d\n", clients);
        return true;
    }
    if (!wlan_sta_is_connected())
        return false;
    NET_LINK_LOG(LOG_DEBUG, "NET_LINK: WiFi STATION is Connected\n");
    return true;
}
