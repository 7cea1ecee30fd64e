// engine_control.h: the engine's state machine. For the control thread only, which passes on an
// event and then calls engine_control_advance().
//
//     idle ──── a page, a pre-print, a closed cover ───> warming up ──> printing
//       ^ └─> asleep                                          │            │
//       ├──────────── nothing to do for 2 s ──────────────────┴────────────┤
//       └── the cover is closed again ── error <── jam, fault, open cover ─┘
#pragma once

#include "common/pages/status/status_words.h"

// `on_error` must not wait.
void engine_control_start(void (*on_error)(print_status error));

void engine_control_tick();
// The cover was opened or closed, however briefly.
void engine_control_cover_moved();
void engine_control_tray_moved();
void engine_control_cancel();
// The user has put the paper right in the tray.
void engine_control_try_again();
void engine_control_expect_page(bool expected);
void engine_control_set_asleep(bool asleep);
void engine_control_shut_down();

// Does whatever has become possible, and reports the status.
void engine_control_advance();
