// panel_events.h: what wakes the panel's screens, and the counts that they start and stop.
#pragma once

#include <cstdint>

// --- events for the screens. Any thread, interrupt handler or timer may raise them.

enum panel_event : std::uint32_t {
    UI_EVT_MSG_CONFIRM = 0x1,  // a new status, while no message waits for the user's OK
    UI_EVT_KEY = 0x2,
    UI_EVT_REFRESH = 0x4,       // draw again
    UI_EVT_MENU_TIMEOUT = 0x8,  // 60 s without a key
    UI_EVT_NEXTPAGE_TIMEOUT = 0x10,
    UI_EVT_PWRSAVE = 0x20,    // the printer begins to save power
    UI_EVT_WAKEUP = 0x40,     // and ends it
    UI_EVT_ADF_PAPER = 0x80,  // put into the feeder, or taken out
    UI_EVT_WPS_TIMEOUT = 0x100,
    UI_EVT_WIFI_STATUS = 0x200,   // has changed, or is to be looked at
    UI_EVT_SCANSTS_TICK = 0x400,  // this and the next two: see panel_timers.h
    UI_EVT_LP_TICK = 0x800,
    UI_EVT_NEXTPAGE_TICK = 0x1000,
    UI_EVT_TRAY_PAPER_PRESENT = 0x4000,
    UI_EVT_TRAY_PAPER_REMOVED = 0x8000,
    UI_EVT_GCP = 0x10000,  // the question about the cloud has gone
};

// Has no effect once panel_link_stop_for_upgrade() was called.
void pnl_sts_event_set(std::uint32_t events);
void pnl_sts_event_clear(std::uint32_t events);
// Waits for any event, and clears those that it returns. For the thread of the screens alone.
std::uint32_t pnl_sts_event_wait();

// --- counts: see common/panel/lamps/panel_timers.h for what each does

// Nobody starts those of SCANSTS and ENTER_LP.
enum panel_count_request : std::uint32_t {
    MENU_TIMEOUT_CNT_START_EVT = 0x1,
    MENU_TIMEOUT_CNT_RESTART_EVT = 0x2,
    NEXTPAGE_TIMEOUT_CNT_START_EVT = 0x4,
    NEXTPAGE_TIMEOUT_CNT_STOP_EVT = 0x8,
    WPS_TIMEOUT_CNT_START_EVT = 0x10,
    WPS_TIMEOUT_CNT_STOP_EVT = 0x20,
    SCANSTS_TIMEOUT_CNT_START_EVT = 0x40,
    SCANSTS_TIMEOUT_CNT_STOP_EVT = 0x80,
    ENTER_LP_TIME_CNT_START_EVT = 0x100,
    ENTER_LP_TIME_CNT_STOP_EVT = 0x200,
    ADF_PAPER_STAND_TIME_CNT_START_EVT = 0x400,
    ADF_PAPER_STAND_TIME_CNT_STOP_EVT = 0x800,
};

void pnl_timeout_event_set(std::uint32_t requests);
// Return all requests that are set when one of the mask is, or else 0. Taking them clears the mask.
std::uint32_t pnl_timeout_event_peek(std::uint32_t mask);
std::uint32_t pnl_timeout_event_take(std::uint32_t mask);

void panel_events_init();
