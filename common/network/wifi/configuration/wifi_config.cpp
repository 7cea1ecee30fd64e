// wifi_config.cpp: the thread "twconfig", which applies settings and scans.
#include "common/network/wifi/configuration/wifi_config.h"

#include <array>
#include <string>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/delay/delay_msec.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/network_search.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps.h"
#include "common/system/router/message_queue.h"
#include "common/system/router/router.h"

namespace {

// A tick is 10 ms: 175 ticks are the 1.75 s that wifi_config.h promises, 1000 are ten seconds and
// 800 are eight.
constexpr std::uint32_t apply_ticks = 175, retry_ticks = 1000, rejoin_ticks = 800;
constexpr std::uint32_t wrong_key_ms = 60'000;    // without any traffic
constexpr std::uint8_t hardware = WIFI_INTF_NUM;  // no interface: a setting of the radio itself

// The name is kept beside the timer because tx_timer_create() wants it when wifi_config_init()
// runs, and restart() logs it.
struct apply_timer {
    const char *name;
    tx_timer timer;
};

// What the callers, the timers and the thread share. Timers and callers only post messages; the
// settings are applied in the thread, so two interfaces are never applied at the same time.
struct {
    message_queue<16> mailbox;  // WIRELESSCONFIGID
    tx_thread thread;
    // Both configurations of the printer's own network share one.
    std::array<apply_timer, 3> timers{
        {{"wcfgStaInfoTimer", {}}, {"wcfgUapInfoTimer", {}}, {"wcfgWfdInfoTimer", {}}}};
    tx_timer rejoin_timer;
    bool is_ad_hoc = false;  // as applied last
    bool disabled_by_wired_link = true;
    std::uint8_t active_uap = WIFI_INTF_UAP;
    unsigned uap_apply_count = 0;
    // The two are equal once the station has begun with its newest settings. They are only
    // compared for equality, so wrapping around does no harm.
    unsigned station_changes = 0, applied_station_changes = 0;
    // One flag for each interface, and a last one for `hardware`. They keep repeated requests from
    // filling the 16 places of the queue.
    std::array<bool, hardware + 1> is_posted{};  // an interface waits in the queue
    delay_timer_t *wrong_key_timer = nullptr;
} config;

// Doesn't wait for room, since timers call it as well. Returns false when the queue is full, and
// the message is then gone.
bool post(const MESSAGE &message)
{
    return tx_queue_send(config.mailbox.queue, &message, TX_NO_WAIT) == TX_SUCCESS;
}

// ThreadX changes the time of a timer only while that is inactive, hence the three steps in this
// order. The 0 means that it expires once and doesn't repeat.
void restart(tx_timer &timer, std::uint32_t ticks)
{
    WIFI_LOG(LOG_INFO, "WLAN: %s restarted\n", timer.name);
    tx_timer_deactivate(timer);
    tx_timer_change(timer, ticks, 0);
    tx_timer_activate(timer);
}

// The interface's number is the index, so this takes only WIFI_INTF_STA, WIFI_INTF_UAP and
// WIFI_INTF_WFD. The second configuration of the printer's own network and `hardware` have no
// entry in `timers`.
void restart_timer(std::uint8_t iface, std::uint32_t ticks = apply_ticks)
{
    restart(config.timers[iface].timer, ticks);
}

// The module may go at any time, so the driver isn't held meanwhile.
void apply_now(std::uint8_t iface, void (*wifi_chip::*entry)())
{
    // Otherwise the connection that begins now would be broken off and begun again.
    tx_timer_deactivate(config.timers[iface].timer);
    void (*apply_settings)() = nullptr;
    {
        wifi_chip_use chip;
        apply_settings = (*chip).*entry;
    }
    // A chip without such a function leaves the pointer null, and then there is nothing to call.
    if (apply_settings)
        apply_settings();
}

// The count goes up after the driver's function has returned. The command "wifi uap channel" waits
// for that change before it reads which channel is used.
void apply_access_point()
{
    wifi_oem_default_uap_names();
    apply_now(WIFI_INTF_UAP, &wifi_chip::apply_access_point);
    ++config.uap_apply_count;
}

// The printer's own network is off while the station has an ad hoc network.
void apply_station()
{
    if (wifi_intf_is_wps_running()) {
        ++config.station_changes;  // not applied yet, so wps_ended() asks again
        return;
    }
    // Read before applying. If the count is 3 here and a setting changes meanwhile, it becomes 4
    // while 3 is noted as applied, so the station still counts as not up to date.
    const unsigned changes = config.station_changes;
    bool is_ad_hoc = wifi_intf_get_var(WIFI_INTF_STA, WIFI_COMM_MODE) == WIFI_AD_HOC;
    bool was_ad_hoc = std::exchange(config.is_ad_hoc, is_ad_hoc);
    // The order keeps the two networks apart: the printer's own one is applied before the station
    // goes ad hoc, and again only after the station has left that mode. wifi_uap_may_start() gives
    // the matching answer, as it reads the mode from the settings.
    if (is_ad_hoc && !was_ad_hoc)
        apply_access_point();
    apply_now(WIFI_INTF_STA, &wifi_chip::apply_station);
    bool is_new = std::exchange(config.applied_station_changes, changes) != changes;
    // startApplyStaTimer() has cleared them too, but the old connection could add more until now.
    // With Link_Error they stay, because they may already belong to the new attempt.
    if (is_new && wifi_intf_get_sta_link_status() != Link_Error)
        wifi_sta_clear_reasons();  // of an attempt with the old settings
    if (was_ad_hoc && !is_ad_hoc)
        apply_access_point();
}

// Wi-Fi Direct and the settings of the radio need no more than WlanCheckRadioNeeded(), which
// wconfigMsgProc() has called.
void apply(std::uint32_t iface)
{
    if (iface == WIFI_INTF_STA)
        apply_station();
    else if (iface == WIFI_INTF_UAP || iface == WIFI_INTF_UAP_PRI0)
        apply_access_point();
}

// The name is fetched before the chip is taken. The chip stays in use for the whole search, and
// one that can't search counts as having found nothing.
bool finds_ad_hoc_network()
{
    std::string ssid = wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID);
    wifi_chip_use chip;
    return chip->finds_ad_hoc && chip->finds_ad_hoc(ssid.c_str());
}

// Each fruitless search starts the one-shot timer anew, which gives the eight-second rhythm. It
// ends when the station is connected, or when the settings no longer say ad hoc.
void rejoin_ad_hoc_network()
{
    if (wlan_sta_is_connected())
        return;
    if (finds_ad_hoc_network())
        apply_station();
    else
        WlanStartAdHocRejoinTimer();
}

void wconfigMsgProc(const MESSAGE &message)
{
    // Comes first for every message, as it also starts or stops the radio. For `hardware` this
    // call is all the work there is.
    if (!WlanCheckRadioNeeded()) {
        WIFI_LOG(LOG_INFO, "Exit: wconfig Update function - HW disabled\n");
        return;
    }
    if (!WlanIsRadioOn()) {
        // wifi_config_chip_came() will ask for all of it again.
        WIFI_LOG(LOG_INFO,
                 "WARNING: wconfigMsgProc received msg when wlan module is not on: msgtype: %#x\n",
                 message.msgType);
        return;
    }
    if (message.msgType == MSG_WIRELESS_START_SCAN)
        wifi_config_run_scan();
    else if (message.msgType == MSG_WIRELESS_UPDATE)
        apply(message.param1);
    else if (message.msgType == MSG_WIRELESS_ATTEMPT_REJOIN)
        rejoin_ad_hoc_network();
    else
        WIFI_LOG(LOG_WARNING, "WARNING: wconfigMsgProc received unexpected msg: %#x\n",
                 message.msgType);
}

[[noreturn]] void wconfigThreadFunc(std::uintptr_t)
{
    SysWaitForInit();
    // Starts the radio if the stored settings want it, without waiting for a first message.
    WlanCheckRadioNeeded();
    for (;;) {
        MESSAGE message = config.mailbox.receive();
        // Cleared before the work begins, not after. A change that comes while the settings are
        // being applied can then post a new message instead of being taken for one that still
        // waits.
        if (message.msgType == MSG_WIRELESS_UPDATE)
            config.is_posted[message.param1] = false;
        wconfigMsgProc(message);
    }
}

void apply_station_soon()
{
    // Otherwise a rejoin could apply the station before the 1.75 s are over.
    tx_timer_deactivate(config.rejoin_timer);
    wirelessEnsureValidStaSSID();
    restart_timer(WIFI_INTF_STA);
}

}  // namespace

// The queue comes first, because the timers post to it and the thread reads from it. The thread is
// started last, when all that it uses exists.
void wifi_config_init()
{
    config.mailbox.create("wconfigMsgQ");
    router_register_queue(WIRELESSCONFIGID, &config.mailbox.queue);
    for (std::uintptr_t iface = 0; iface < config.timers.size(); ++iface) {
        auto expire = [](std::uintptr_t n) { wConfigPostApply(static_cast<std::uint8_t>(n)); };
        // The index is handed to the timer's function, which posts it as the number of the
        // interface.
        tx_timer_create(config.timers[iface].timer, config.timers[iface].name, expire, iface,
                        apply_ticks, 0, false);
    }
    tx_timer_create(
        config.rejoin_timer, "wcfgAdHocRejoinTimer",
        [](std::uintptr_t) { post({.msgType = MSG_WIRELESS_ATTEMPT_REJOIN}); }, 0, rejoin_ticks, 0,
        false);
    radio_power_init();
    startWPSThread();
    wireless_register_cmds();
    net_check_created("WLAN", "twconfig",
                      threads_start(config.thread, "twconfig", wconfigThreadFunc));
}

// When the queue is full the flag is taken back. Left set, it would keep this interface from ever
// being posted again.
void wConfigPostApply(std::uint8_t iface)
{
    // One that waits finds the newest settings. Another would break off the connection that it
    // begins.
    if (!std::exchange(config.is_posted[iface], true) &&
        !post({.msgType = MSG_WIRELESS_UPDATE, .param1 = iface}))
        config.is_posted[iface] = false;
}

unsigned wifi_config_uap_apply_count()
{
    return config.uap_apply_count;
}

void wConfigPostScan()
{
    post({.msgType = MSG_WIRELESS_START_SCAN});
}

// --- settings have changed

void WlanStartAdHocRejoinTimer()
{
    if (wifi_intf_get_var(WIFI_INTF_STA, WIFI_COMM_MODE) != WIFI_AD_HOC)
        return;
    WIFI_LOG(LOG_INFO, "WIFI: Starting rejoin timer -- had ad hoc connection, but lost it.\n");
    restart(config.rejoin_timer, rejoin_ticks);
}

// Four settings changed in quick succession raise the count by four but are applied once, because
// each call starts the 1.75 s anew.
void startApplyStaTimer()
{
    ++config.station_changes;
    wifi_sta_clear_reasons();
    apply_station_soon();
}

bool wifi_config_station_is_applied()
{
    return config.applied_station_changes == config.station_changes;
}

// Doesn't count as a change: the station stays "applied" and the reasons for its failure are kept.
// It shares the timer with startApplyStaTimer(), so whichever is called last sets the time.
void wifi_config_retry_station()
{
    restart_timer(WIFI_INTF_STA, retry_ticks);
}

void startApplyUapTimer()
{
    restart_timer(WIFI_INTF_UAP);
}

void startApplyUapPri0Timer()
{
    restart_timer(WIFI_INTF_UAP);
}

void startApplyWfdTimer()
{
    restart_timer(WIFI_INTF_WFD);
}

// Posts at once, without the 1.75 s. The thread then finds the radio off and has it started again
// if it is needed.
void wConfigHwSettingChanged()
{
    WlanShutdown();
    wConfigPostApply(hardware);
}

void wifi_sta_set_disable_by_wired_link(bool disabled)
{
    WIFI_LOG(LOG_INFO, "%s gWifiStaDisabledByWiredLink %d, disabled_by_wired %d\n", __func__,
             config.disabled_by_wired_link, disabled);
    // The same answer twice must not break a running connection.
    if (std::exchange(config.disabled_by_wired_link, disabled) == disabled)
        return;
    if (disabled)
        wifi_sta_set(WLAN_INACTIVE);
    // Needed both ways, to take the station down and to bring it back. The stored settings are the
    // same as before, so station_changes isn't raised.
    apply_station_soon();
}

bool wifi_sta_is_disabled_by_wired_link()
{
    return config.disabled_by_wired_link;
}

// Only notes the choice. It takes effect when wifi_uap_get_settings() is next asked.
void wifi_uap_set_active_config(std::uint8_t iface)
{
    config.active_uap = iface;
}

std::uint8_t wifi_uap_get_active_config()
{
    return config.active_uap;
}

wifi_intf_info_t wifi_uap_get_settings()
{
    bool uses_second = config.active_uap == WIFI_INTF_UAP_PRI0 &&
                       wifi_intf_get_var(WIFI_INTF_UAP_PRI0, WIFI_IS_ENABLED);
    WIFI_LOG(LOG_INFO, "WLAN: Active config is %s\n", uses_second ? "UAP_Pri0" : "UAP");
    return wifi_intf_get_info(uses_second ? WIFI_INTF_UAP_PRI0 : WIFI_INTF_UAP);
}

bool wifi_uap_may_start(const wifi_intf_info_t &info)
{
    bool is_wanted = wifi_intf_get_var_hw_enable() && info.is_enabled &&
                     wifi_intf_get_var(WIFI_INTF_STA, WIFI_COMM_MODE) != WIFI_AD_HOC;
    // Asked last, so the warning appears only when the key is all that is lacking.
    if (is_wanted && !wifi_has_key(info)) {
        WIFI_LOG(LOG_WARNING, "WLAN: the printer's own network stays off: it has no %s\n",
                 info.sec_mode == WIFI_SEC_WEP ? "WEP key" : "passphrase");
        return false;
    }
    return is_wanted;
}

// --- a wrong WEP key lets a station associate, and then nothing comes

void wifi_sta_badwepkey_start()
{
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    // With shared authentication the access point tests the key itself, so a wrong one already
    // fails there. Only the other modes need the minute of waiting.
    if (info.sec_mode != WIFI_SEC_WEP || info.wep_auth_mode == WIFI_WEP_SHARED)
        return;
    WIFI_LOG(LOG_INFO, "Checking for bad WEP key\n");
    // Gives the new check its full minute, and keeps the handle of an older timer from being
    // overwritten while that still runs.
    wifi_sta_badwepkey_stop();
    config.wrong_key_timer = delay_msec_start(
        wrong_key_ms,
        [](std::uintptr_t) {
            // This timer has expired, so its handle is dropped before anything else can pass it to
            // delay_cancel().
            config.wrong_key_timer = nullptr;
            WIFI_LOG(LOG_WARNING, "wifi_sta_badwepkey_timer_expired: Timed Out! Setting Wifi State "
                                  "to Link Error!\n");
            wifi_sta_set_bad_wep_key(true);
            wifi_sta_set(WLAN_BAD_KEY_ERROR);
        },
        0, false);
}

void wifi_sta_badwepkey_stop()
{
    config.wrong_key_timer = delay_cancel(config.wrong_key_timer);
}
