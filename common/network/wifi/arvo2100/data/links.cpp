#include "common/network/wifi/arvo2100/data/links.h"

#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/transport/transport.h"

namespace {

struct {
    std::array<arvo_link, arvo_max_links + 1> table;
    bool group_delivery = false;
} links;

}  // namespace

arvo_link &arvo_link_of(unsigned link_id)
{
    // The limit only keeps a wrong id from reaching beyond the table.
    return links.table[std::min(link_id, arvo_max_links)];
}

std::uint8_t arvowifi_find_link_id(const wifi_address &mac)
{
    for (unsigned id = 1; id <= arvo_max_links; ++id) {
        if (links.table[id].in_use && links.table[id].mac == mac)
            return static_cast<std::uint8_t>(id);
    }
    return 0;
}

void arvo_link_open(unsigned link_id, const wifi_address &mac)
{
    arvo_link fresh{.mac = mac, .in_use = true};
    std::ranges::fill(fresh.last_sequence, 0xFFFF);
    arvo_link_of(link_id) = fresh;
    arvo_forget_rates(link_id);
}

bool arvo_any_link_sleeps()
{
    return std::ranges::any_of(links.table,
                               [](const arvo_link &link) { return link.in_use && link.is_asleep; });
}

bool arvo_group_delivery_is_on()
{
    return links.group_delivery;
}

void arvo_set_group_delivery(bool on)
{
    // Otherwise the next group frame would go out before a beacon has announced it.
    links.group_delivery = on && arvo_link_has_frames(arvo_group_frames_link);
    if (links.group_delivery)
        arvo_bh_wakeup();
}

void arvowifi_sta_set_ps(unsigned link_id, bool is_asleep)
{
    arvo_link &link = arvo_link_of(link_id);
    if (link.is_asleep == is_asleep)
        return;
    link.is_asleep = is_asleep;
    link.polled = link.triggered = false;
    arvo_tx_update_room(WIFI_INTF_UAP);
    arvo_set_tim(arvo_access_point());
    if (!is_asleep)
        arvo_bh_wakeup();
}

arvo_cipher_room arvo_room_of(std::uint32_t suite)
{
    switch (suite) {
    case 0:
        return {};
    case ARVO_SUITE_TKIP:
        return arvo_tkip_room;
    case ARVO_SUITE_CCMP:
        return arvo_ccmp_room;
    default:
        return arvo_wep_room;
    }
}
