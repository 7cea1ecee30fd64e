/*
 * Runs Wi-Fi Protected Setup for both interfaces: one thread takes start and stop messages from a
 * mailbox and hands them to the module's driver. A driver may run the whole session inside its
 * start call, and then polls the mailbox itself through wps_check_msg_queue(). Every refusal or
 * failed start here ends in wps_ended(), as a driver's own end does, which clears the running
 * mark, sets the state and may have the station's settings applied. Observers hear of states and
 * of the seconds left through one subject.
 */
#include "common/network/wps/wps.h"

#include <cstdio>
#include <optional>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/delay/delay_msec.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/guests.h"
#include "common/system/router/message_queue.h"
#include "common/system/router/router.h"
#include "kits/board/entropy.h"

namespace {

constexpr std::uint32_t settle_ticks = 100;  // before a session; nobody knows what needs them

// `state` is the state of the session, while `subject` holds what observers were told last. The
// two can differ, since wps_notify_observers() changes only the subject.
struct {
    message_queue<8> mailbox;  // WPSID
    tx_thread thread;
    wps_state_t state = WPS_STATE_NOT_YET_RUN;
    bool was_asked_again = false;
    std::string guest_pin;  // of the present session
    wps_subject_t subject;
    delay_timer_t *walk_timer = nullptr;
    std::uint32_t walk_seconds = 0;
} wps;

// Initialises the subject on first use, so that attaching an observer or telling a state works in
// either order, and before startWPSThread() too.
wps_subject_t *wps_get_subject()
{
    subject_init_once(&wps.subject, WPS_EVENT_ID);
    return &wps.subject;
}

void wps_walk_timer_stop()
{
    wps.walk_timer = delay_cancel(wps.walk_timer);
}

// Only counts down for the observers: the driver itself ends the search.
void wps_walk_timer_cb(std::uintptr_t)
{
    // Subtracts first: of 120 seconds, the first report says 119 and the last one 0.
    wps_notify_observers(WPS_STATE_PROCESSING, --wps.walk_seconds);
    // The timer repeats, and another tick after 0 would wrap the unsigned count around.
    if (wps.walk_seconds == 0)
        wps_walk_timer_stop();
}

bool has_switch()
{
    wifi_chip_use chip;
    return chip->turn_off != nullptr;
}

// Whatever the station was doing ends. Some modules leave that to their driver.
bool leave_network()
{
    return !has_switch() ||
           (wifi_chip_switch(WIFI_INTF_STA, false) && wifi_chip_switch(WIFI_INTF_STA, true));
}

// Why nobody may come into the printer's own network now. An empty PIN stands for the button.
std::optional<wps_state_t> reason_to_refuse(std::string_view pin)
{
    if (wps_is_pin_known(pin))
        return WPS_STATE_PIN_KNOWN;
    if (pin.empty() && wps_are_guests_ambiguous())
        return WPS_STATE_SESSION_OVERLAP;
    return std::nullopt;
}

void log_reason(wps_state_t end)
{
    if (end == WPS_STATE_PIN_KNOWN)
        WIFI_LOG(LOG_WARNING, "WPS: somebody may have computed this PIN. Use another one, or the "
                              "button\n");
    else if (end == WPS_STATE_SESSION_OVERLAP)
        WIFI_LOG(LOG_WARNING, "WPS: the buttons of two devices are pushed, so neither comes in. "
                              "Try again in a minute\n");
}

// Each way out that starts no session calls wps_ended(), or else Wi-Fi Protected Setup would go on
// being shown as running.
void start_session(const wps_request_t &request)
{
    if (!WlanIsRadioOn()) {
        WIFI_LOG(LOG_ERR, "arvo_wpsThreadFunc ERROR: Wireless not active\n");
        wps_ended(request.iface, WPS_STATE_FAILURE);
        return;
    }
    bool is_station = request.iface == WIFI_INTF_STA;
    if (!is_station) {
        if (std::optional<wps_state_t> reason = reason_to_refuse(request.pin)) {
            wps_ended(request.iface, *reason);
            return;
        }
        // A copy that outlives the request. wps_ended() needs it to judge whether the guest's
        // failure gave the PIN away.
        wps.guest_pin = request.pin;
    }
    // Drops what an earlier session left. It comes before the pause, so that a user who asks again
    // during the pause is still heard.
    wps.was_asked_again = false;
    tx_thread_sleep(settle_ticks);
    bool is_ready = !is_station || leave_network();
    WIFI_LOG(LOG_INFO, "arvo_wpsThreadFunc Start wps\n");
    if (is_station)
        wifi_sta_set(WLAN_WPS_RUNNING);
    else
        wifi_intf_set_uap_state(WLAN_WPS_RUNNING);
    // Empty texts reach the driver as null pointers: no given SSID, or no PIN, which means the
    // button.
    auto given = [](const char *text) { return text[0] ? text : nullptr; };
    // Zero says only that the start didn't fail. The driver reports the end of the session itself,
    // perhaps before this call returns.
    if (!is_ready || wifi_chip_call(&wifi_chip::start_wps, request.iface, given(request.ssid),
                                    given(request.pin)) != 0) {
        WIFI_LOG(LOG_ERR, "arvo_wpsThreadFunc wps start error\n");
        wps_ended(request.iface, WPS_STATE_FAILURE);
    }
}

// The stop message isn't asked for its interface, so the sessions of both are cancelled.
void stop_sessions()
{
    wifi_radio_forget_wps(WPS_STATE_CANCEL);
    for (std::uint8_t iface : {WIFI_INTF_STA, WIFI_INTF_UAP})
        wifi_chip_call(&wifi_chip::cancel_wps, iface);
}

[[noreturn]] void arvo_wpsThreadFunc(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = wps.mailbox.receive();
        WIFI_LOG(LOG_INFO, "%s WPS received a message\n", __func__);
        if (message.msgType == MSG_WPS_START) {
            // The message hands the request over to this thread, which frees it after the start.
            auto *request = static_cast<wps_request_t *>(message.param3);
            start_session(*request);
            mem_delete(request);
        } else if (message.msgType == MSG_WPS_STOP) {
            stop_sessions();
        } else {
            WIFI_LOG(LOG_WARNING, "%s WPS thread received an unknown message of type %d\n",
                     __func__, message.msgType);
        }
    }
}

}  // namespace

void startWPSThread()
{
    WIFI_LOG(LOG_INFO, "WPS: ==> startWPSThread\n");
    wps_guests_init();
    // The mailbox must exist before the router learns of it, and before the thread starts to
    // receive from it.
    wps.mailbox.create("wpsMsgQ");
    router_register_queue(WPSID, &wps.mailbox.queue);
    net_check_created("WPS", "WPS (WiFi Setup)",
                      threads_start(wps.thread, "WPS (WiFi Setup)", arvo_wpsThreadFunc,
                                    {.stack_size = 14336, .time_slice = 1}));
    WIFI_LOG(LOG_INFO, "WPS: <== startWPSThread\n");
}

// A repeated state does nothing. Any change stops the countdown, even one to WPS_STATE_PROCESSING,
// so wps_begin_walk() has to come after it. That state isn't told here, because its value must be
// the seconds left, which the timer supplies.
void wps_set_state(wps_state_t state)
{
    if (state == wps.state)
        return;
    wps.state = state;
    wps_walk_timer_stop();
    if (state != WPS_STATE_PROCESSING)
        wps_notify_observers(state, 0);
}

wps_state_t wps_get_state()
{
    return wps.state;
}

// Cancels a running countdown first, so that two never count at once. The first report comes after
// a second, and `seconds` must be at least 1, since the timer subtracts before it compares.
void wps_begin_walk(std::uint32_t seconds)
{
    wps_walk_timer_stop();
    wps.walk_seconds = seconds;
    wps.walk_timer = delay_msec_start(1000, wps_walk_timer_cb, 0, true);
}

void wps_ended(std::uint8_t iface, wps_state_t state)
{
    bool is_station = iface == WIFI_INTF_STA;
    // Takes the PIN out, so that the end of a later session isn't judged by it.
    std::string guest_pin = std::exchange(wps.guest_pin, {});
    if (!is_station) {
        // Only these two ends can turn into WPS_STATE_PIN_KNOWN. A cancelled or refused
        // registration keeps its own state.
        bool has_failed = state == WPS_STATE_FAILURE || state == WPS_STATE_TIMEOUT;
        if (has_failed && wps_is_pin_known(guest_pin))
            state = WPS_STATE_PIN_KNOWN;
        log_reason(state);
    }
    wifi_sta_state_t shown =
        state == WPS_STATE_SUCCESS || state == WPS_STATE_CANCEL ? WLAN_INACTIVE : WLAN_WPS_ERROR;
    if (is_station)
        wifi_sta_set(shown);
    else
        wifi_intf_set_uap_state(shown);
    // Comes before the state, so that an observer who asks on hearing of the end already finds the
    // session over.
    wifi_intf_set_wps_running(iface, false);
    wps_set_state(state);
    // Changes of the station's settings were put off meanwhile.
    if (is_station || !wlan_sta_is_connected() || !wifi_config_station_is_applied()) {
        // After a guest's session this is sent only if the station is disconnected or its settings
        // aren't applied yet. A station that is connected with its present settings is left in
        // peace.
        MESSAGE update{.msgType = MSG_WIRELESS_UPDATE, .param1 = WIFI_INTF_STA};
        router_send_msg_nowait(WIRELESSCONFIGID, &update);
    }
}

void wps_show_guest(const wps_session &registration)
{
    wifi_intf_set_uap_state(
        WLAN_WPS_REGISTRAR_DEVICE_CONNECTING,
        {.name = registration.enrollee_name, .mac_addr = registration.exchange.enrollee_mac});
}

// Takes at most one message and doesn't wait, so a driver has to call it repeatedly during its
// session.
bool wps_check_msg_queue()
{
    MESSAGE message;
    if (tx_queue_receive(wps.mailbox.queue, &message, TX_NO_WAIT) != TX_SUCCESS)
        return false;
    if (message.msgType == MSG_WPS_STOP)
        return true;
    WIFI_LOG(LOG_WARNING, "WPS thread received an unknown message of type %d (while running)\n",
             message.msgType);
    // The message is dropped, and nobody else would free the request that came with it.
    if (message.msgType == MSG_WPS_START)
        mem_delete(static_cast<wps_request_t *>(message.param3));
    return false;
}

void wps_ask_again()
{
    wps.was_asked_again = true;
}

bool wps_was_asked_again()
{
    // Reading clears the mark: several requests between two calls count as one.
    return std::exchange(wps.was_asked_again, false);
}

void wps_attach_observer(Observer_t *observer)
{
    subject_attach(wps_get_subject(), observer);
}

void wps_detach_observer(Observer_t *observer)
{
    subject_detach(wps_get_subject(), observer);
}

wps_state_t wps_get_event(const Subject_t *s)
{
    // The cast below is valid only for the subject of this module, which the key identifies.
    VALIDATE_OBJECT_KEY(s, wps_subject_t, subject_observer_oid_key, WPS_EVENT_ID);
    return static_cast<const wps_subject_t *>(s)->event;
}

std::uint32_t wps_get_event_value(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, wps_subject_t, subject_observer_oid_key, WPS_EVENT_ID);
    return static_cast<const wps_subject_t *>(s)->value;
}

void wps_notify_observers(wps_state_t event, std::uint32_t value)
{
    wps_subject_t *subject = wps_get_subject();
    // Both fields are set before the notification, because observers read them back from the
    // subject.
    subject->event = event;
    subject->value = value;
    subject_notify(subject);
}

std::string wps_generate_pin()
{
    // The digits weigh 3 and 1 in turn, from the seventh back. The eighth completes a ten.
    constexpr std::uint32_t pins = 10'000'000;
    std::uint32_t pin = board_random_word() % pins, sum = 0;
    // Takes two digits at a time from the right. For 1234567 that is 27 + 19 + 11 + 3 = 60, so the
    // last digit is 0 and the PIN 12345670. Leading zeros would add nothing, so the loop may stop
    // early.
    for (std::uint32_t rest = pin; rest != 0; rest /= 100)
        sum += 3 * (rest % 10) + rest / 10 % 10;
    char text[9];
    // %07u keeps leading zeros: 42 gives the sum 10 and the PIN 00000420. The outer remainder
    // turns a 10 into 0, so that the check stays one digit and the text fits into nine bytes.
    std::snprintf(text, sizeof text, "%07u%u", pin, (10 - sum % 10) % 10);
    return text;
}
