// events.h: the event thread of the ARVO2100's driver. What the module, the other stations and the
// Wi-Fi layer want of an interface becomes an event; the thread carries them out in order, one at a
// time. So the code that they call needs no locks. Time-outs run there too.
//
// Any thread may call, but no interrupt handler.
#pragma once

#include <functional>

#include "common/network/wifi/arvo2100/system/driver.h"

// What an event is about. The log shows it, and it tells which kind of interface the event is for:
// see the table in events.cpp. Nobody queues AUTHEN, ASSOCIAT, DEAUTHEN and HANDSHAKE: the event
// thread takes those steps while it carries out another event.
enum arvo_wpa_event : std::uint8_t {
    ARVO_EVENT_INIT,
    ARVO_EVENT_DEINIT,
    ARVO_EVENT_SCAN_END,
    ARVO_EVENT_START_CONNECT,
    ARVO_EVENT_AUTHEN,
    ARVO_EVENT_ASSOCIAT,
    ARVO_EVENT_DEAUTHEN,
    ARVO_EVENT_CONNECT_FAIL,
    ARVO_EVENT_AP_START,
    ARVO_EVENT_HANDSHAKE_START,
    ARVO_EVENT_HANDSHAKE,
    ARVO_EVENT_RX_PKG,
    ARVO_EVENT_EAP_RX,
    ARVO_EVENT_EAP_TX_STATUS,
    ARVO_EVENT_WORK,  // anything else
};

// Has the thread call `action`. An event for a station is dropped when the interface isn't a
// station by then, and one for an access point when it isn't an access point. Without a module all
// are dropped.
void arvowifi_wpa_event_queue(arvowifi_vif &vif, arvo_wpa_event id, std::function<void()> action);
// The same, and waits until it is done or dropped. Returns -1 when the module has gone before, and
// else 0. On the event thread itself it returns at once, so there `action` must not refer to what
// the caller has on its stack.
int arvowifi_wpa_event_run(arvowifi_vif &vif, arvo_wpa_event id, std::function<void()> action);

// --- time-outs: one shot, 10 ms at least. At most 32 wait.

using arvo_timeout = void (*)(void *first_context, std::uintptr_t second_context);
// Returns -1 when no entry is free.
int arvowifi_eloop_register_timeout(unsigned seconds, unsigned milliseconds, arvo_timeout handler,
                                    void *first_context, std::uintptr_t second_context = 0);
// Cancels those for which all three are the same. One that is cancelled never runs, even when its
// time has come.
void arvowifi_eloop_cancel_timeout(arvo_timeout handler, void *first_context,
                                   std::uintptr_t second_context = 0);

// --- for the driver's start and end

// The thread is created once, and idle while there is no module.
void arvo_events_start();
// Lets the current event end, which fails soon once hw_priv.stopped is set. Drops all others and
// the time-outs, and releases who waits for them.
void arvo_events_stop();
