// tim.cpp: the beacons tell dozing stations for whom frames wait.
#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/system/events.h"

namespace {

constexpr unsigned slack_ms = 20;          // for each beacon
constexpr std::uint16_t group_frames = 1;  // bit 0, since link ids begin with 1

struct {
    std::uint16_t announced = 0;  // a bit for each link id, and group_frames
    bool is_queued = false;
} tim;

// Whose frames wait, as in `announced`.
std::uint16_t find_waiting()
{
    std::uint16_t waiting = arvo_link_has_frames(arvo_group_frames_link) ? group_frames : 0;
    for (unsigned id = 1; id <= arvo_max_links; ++id) {
        if (arvo_link_of(id).is_asleep && arvo_link_has_frames(id))
            waiting = static_cast<std::uint16_t>(waiting | 1u << id);
    }
    return waiting;
}

// The module hasn't said that the beacon has gone out.
void arvowifi_mcast_timeout(void *, std::uintptr_t)
{
    arvo_set_group_delivery(true);
}

void arvo_set_tim_work(arvowifi_vif &vif)
{
    tim.is_queued = false;
    std::uint16_t waiting = find_waiting();
    if (waiting == tim.announced || vif.join_status != ARVO_AP_STARTED)
        return;
    arvowifi_eloop_cancel_timeout(arvowifi_mcast_timeout, &vif);
    if (waiting & group_frames)
        arvowifi_eloop_register_timeout(0, arvo_dtim_period * (arvo_beacon_interval + slack_ms),
                                        arvowifi_mcast_timeout, &vif);
    tim.announced = waiting;
    wsm_request(WSM_UPDATE_IE, vif.id, [](byte_writer &out) {
        constexpr std::uint16_t of_beacons = 1, count = 1;
        out.le16(of_beacons);
        out.le16(count);
        out.bytes(arvowifi_tim_build());
    });
}

}  // namespace

//     id | length | beacons until the next DTIM | DTIM period | group frames wait | a bit for each
//         link, in one or two bytes
std::vector<std::uint8_t> arvowifi_tim_build()
{
    const std::uint8_t group = tim.announced & group_frames;
    const std::uint8_t links_1_to_7 = tim.announced & 0xFE;
    const auto link_8 = static_cast<std::uint8_t>(tim.announced >> 8);
    if (link_8 == 0)
        return {WIFI_ELEMENT_TIM, 4, 0, arvo_dtim_period, group, links_1_to_7};
    return {WIFI_ELEMENT_TIM, 5, 0, arvo_dtim_period, group, links_1_to_7, link_8};
}

void arvo_set_tim(arvowifi_vif &vif)
{
    if (tim.is_queued || vif.join_status != ARVO_AP_STARTED || find_waiting() == tim.announced)
        return;
    tim.is_queued = true;
    arvowifi_wpa_event_queue(vif, ARVO_EVENT_WORK, [&vif] { arvo_set_tim_work(vif); });
}

void arvo_tim_reset()
{
    tim = {};
}
