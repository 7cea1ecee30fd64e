// driver_events.h: tells `wpa` and the Wi-Fi layer what happens to an interface. Only the event
// thread may call.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

enum arvowifi_event_id : std::uint8_t {
    ARVO_DEAUTH,         // the network has refused the station, or thrown it out
    ARVO_JOIN,           // the wanted network was found
    ARVO_AUTH,           // authenticated
    ARVO_ASSOC,          // associated
    ARVO_DEASSOC,        // the network has been left
    ARVO_ENABLE_NET,     // data may pass
    ARVO_DISENABLE_NET,  // the interface is being switched off
    ARVO_PRE_ASSOC,      // an attempt has failed
};
// An access point has only ARVO_ENABLE_NET and ARVO_DISENABLE_NET; the others are ignored there.
// `status` is the reason or status code of an ARVO_DEAUTH, and only for the log.
void arvowifi_event_notify(arvowifi_vif &vif, arvowifi_event_id event, std::uint16_t status = 0);

// The module has one channel, and the station's comes first: the printer's own network goes there.
void arvowifi_follow_channel(const arvowifi_vif &station);
