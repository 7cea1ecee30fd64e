// panel_timers.h: the panel's time limits.
//
// Screens start and stop the counts with pnl_timeout_event_set(), and hear of their ticks and ends
// as events:
//
//   count            ticks                          ends
//   menu             -                              UI_EVT_MENU_TIMEOUT after 60 s without a key,
//                                                   if oem_settings_record::menu_timeout is 1
//   next page        UI_EVT_NEXTPAGE_TICK, 2 s      UI_EVT_NEXTPAGE_TIMEOUT after 59.2 s
//   WPS              UI_EVT_WIFI_STATUS, 10 s       UI_EVT_WPS_TIMEOUT after 121 s, or when stopped
//                                                   with an Ethernet cable plugged in
//   scan status      UI_EVT_SCANSTS_TICK, 2 s       silently after 120 s
//   enter power save UI_EVT_LP_TICK, 200 ms         silently after 60 s
//   paper in feeder  -                              UI_EVT_REFRESH and the status idle after 3 s
#pragma once

// Creates the timers.
void mfp_ui();
// Begins to count, or goes on. pnl_timeout_event_set() calls it.
void panel_timers_count();

// The two minutes that a Wi-Fi connection may take. If there is none by then, the attempt is
// cancelled.
void wifi_timeout_start();
void wifi_timeout_stop();
bool wifi_timeout_running();
