/*
 * Turns reported Wi-Fi states into events for two subjects, one for the station and one for the
 * printer's own network. A station state goes through a table that gives a link status and an
 * event, and observers can be notified when that status differs from the last. The other network
 * notifies on each call. An event is stored in its subject before the notification, because
 * observers read it from there.
 */
#include "common/network/wifi/interface/wifi_events.h"

#include "common/base/debug/dbg.h"
#include "common/base/text/printable.h"
#include "common/network/wifi/interface/wifi_intf_parts.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_log.h"

namespace {

struct {
    wifi_sta_state_t state = WLAN_INACTIVE;
    wifi_link_status_t link_status = Link_Down;
    bool bad_passphrase = false;
    bool bad_wep_key = false;
    wifi_intf_sta_event_t subject;
} sta;

wifi_intf_uap_event_t uap;

// Indexed by wifi_sta_state_t, so the rows must stay in the order of that enum, with one row for
// each state.
constexpr struct {
    wifi_link_status_t link_status;
    wifi_sta_event event;
} meanings[] = {
    /* WLAN_INACTIVE */ {Link_Down, WIFI_STA_EVENT_DOWN},
    /* WLAN_ADHOC */ {Link_Connected, WIFI_STA_EVENT_CONNECTED},
    /* WLAN_WPS_RUNNING */ {Link_Connecting, WIFI_STA_EVENT_CONNECTING},
    /* WLAN_ASSOCIATING */ {Link_Connecting, WIFI_STA_EVENT_CONNECTING},
    /* WLAN_ASSOCIATED */ {Link_Connecting, WIFI_STA_EVENT_CONNECTING},
    /* WLAN_CONNECTED */ {Link_Connected, WIFI_STA_EVENT_CONNECTED},
    /* WLAN_WPS_ERROR */ {Link_Error, WIFI_STA_EVENT_ERROR},
    /* WLAN_BAD_KEY_ERROR */ {Link_Error, WIFI_STA_EVENT_ERROR},
    /* WLAN_SSID_NO_FOUND */ {Link_Error, WIFI_STA_EVENT_ERROR},
    /* WLAN_WPS_REGISTRAR_DEVICE_CONNECTING */ {Link_Down, WIFI_STA_EVENT_DOWN},
};

wifi_uap_event uap_event_of(wifi_sta_state_t state)
{
    switch (state) {
    case WLAN_WPS_RUNNING:
        return WIFI_UAP_EVENT_WPS_RUNNING;
    case WLAN_CONNECTED:
        return WIFI_UAP_EVENT_JOINED;
    case WLAN_WPS_ERROR:
        return WIFI_UAP_EVENT_WPS_ERROR;
    case WLAN_WPS_REGISTRAR_DEVICE_CONNECTING:
        return WIFI_UAP_EVENT_WPS_CONNECTING;
    default:
        return WIFI_UAP_EVENT_IDLE;
    }
}

}  // namespace

void wifi_events_init()
{
    subject_init_once(&sta.subject, WIFI_INTF_STA_EVENT_ID);
    subject_init_once(&uap, WIFI_INTF_UAP_EVENT_ID);
}

// --- the station

// Observers hear of changes of the link status only. While the link layer doesn't want the station,
// they hear only that it is down.
void wifi_sta_set(wifi_sta_state_t state)
{
    sta.state = state;
    auto [link_status, event] = meanings[state];
    // WLAN_ASSOCIATING followed by WLAN_ASSOCIATED gives Link_Connecting twice, so nobody is
    // notified, though wifi_intf_get_sta_status() shows the new state.
    bool is_new = link_status != sta.link_status;
    sta.link_status = link_status;
    // The new link status must be stored by now: wifi_sta_clear_reasons() would take an old
    // Link_Error for the current one and set WLAN_INACTIVE over the connection.
    if (state == WLAN_CONNECTED)
        wifi_sta_clear_reasons();
    WIFI_LOG(LOG_INFO, "%s>>wifi_sta_set: wifi sts:%d,link_sts:%d\n", is_new ? "***" : "+++", state,
             link_status);
    if (is_new && (wifi_intf_link_is_enabled() || event == WIFI_STA_EVENT_DOWN))
        wifi_intf_sta_notify(event);
}

wifi_sta_state_t wifi_intf_get_sta_status()
{
    return sta.state;
}

wifi_link_status_t wifi_intf_get_sta_link_status()
{
    return wifi_intf_get_var(WIFI_INTF_STA, WIFI_IS_ENABLED) ? sta.link_status : Link_Down;
}

void wifi_intf_sta_attach(Observer_t *observer)
{
    subject_attach(subject_init_once(&sta.subject, WIFI_INTF_STA_EVENT_ID), observer);
}

void wifi_intf_sta_detach(Observer_t *observer)
{
    subject_detach(&sta.subject, observer);
}

wifi_sta_event wifi_intf_sta_get_event(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, wifi_intf_sta_event_t, subject_observer_oid_key, WIFI_INTF_STA_EVENT_ID);
    return static_cast<const wifi_intf_sta_event_t *>(s)->event;
}

// WIFI_STA_EVENT_ENABLED and WIFI_STA_EVENT_DISABLED aren't in the table, so they reach observers
// by a direct call of this function, which leaves state and link status as they are.
void wifi_intf_sta_notify(wifi_sta_event event)
{
    sta.subject.event = event;
    subject_notify(subject_init_once(&sta.subject, WIFI_INTF_STA_EVENT_ID));
}

void wifi_sta_set_bad_passphrase(bool bad)
{
    // Logs on the change from good to bad, so repeated refusals give one line until the flag is
    // cleared. An SSID may hold any bytes, hence str_printable().
    if (bad && !sta.bad_passphrase)
        WIFI_LOG(LOG_WARNING, "WLAN: the network \"%s\" refuses the passphrase\n",
                 str_printable(wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID)).c_str());
    sta.bad_passphrase = bad;
}

bool wifi_sta_get_bad_passphrase()
{
    return sta.bad_passphrase;
}

void wifi_sta_set_bad_wep_key(bool bad)
{
    sta.bad_wep_key = bad;
}

bool wifi_sta_get_bad_wep_key()
{
    return sta.bad_wep_key;
}

void wifi_sta_clear_reasons()
{
    sta.bad_passphrase = sta.bad_wep_key = false;
    // An error goes back to WLAN_INACTIVE, which leads to WIFI_STA_EVENT_DOWN. The nested call
    // can't come back here, as it isn't for WLAN_CONNECTED.
    if (sta.link_status == Link_Error)
        wifi_sta_set(WLAN_INACTIVE);
}

// --- the printer's own network

void wifi_intf_uap_attach(Observer_t *observer)
{
    subject_attach(subject_init_once(&uap, WIFI_INTF_UAP_EVENT_ID), observer);
}

void wifi_intf_uap_detach(Observer_t *observer)
{
    subject_detach(&uap, observer);
}

// The reference is to the live subject, whose event and client the next wifi_intf_set_uap_state()
// overwrites; copy what must outlast the callback.
const wifi_intf_uap_event_t &wifi_intf_uap_get_event(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, wifi_intf_uap_event_t, subject_observer_oid_key, WIFI_INTF_UAP_EVENT_ID);
    return *static_cast<const wifi_intf_uap_event_t *>(s);
}

wifi_uap_event wifi_intf_get_uap_status()
{
    return uap.event;
}

// A call without a client replaces the last guest's data with an empty one.
void wifi_intf_set_uap_state(wifi_sta_state_t state, const wifi_uap_client &client)
{
    uap.event = uap_event_of(state);
    uap.enabled = wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED) != 0;
    uap.client = client;
    subject_notify(subject_init_once(&uap, WIFI_INTF_UAP_EVENT_ID));
}

void wifi_intf_uap_client_joined(const wifi_uap_client &client)
{
    wifi_intf_set_uap_state(WLAN_CONNECTED, client);
}
