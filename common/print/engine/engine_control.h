// engine_control.h: the engine's state machine. For the control thread only, which passes on an
// event and then calls engine_control_advance().
//
//     idle ──── a page, a pre-print, a closed cover ───> warming up ──> printing
//       ^ └─> asleep                                          │            │
//       ├──────────── nothing to do for 2 s ──────────────────┴────────────┤
//       └── the cover is closed again ── error <── jam, fault, open cover ─┘
#pragma once

#include "common/pages/status/status_words.h"

// `on_error` is told of each jam and fault that stops the engine, and must not wait.
void engine_control_start(void (*on_error)(print_status error));

// The engine timer has ticked.
void engine_control_tick();
// The cover was opened or closed, however briefly.
void engine_control_cover_moved();
// Paper was put into the tray or taken out.
void engine_control_tray_paper_changed();
// MSG_CANCELPAGE: sheets in the path are finished, and all other pages go back.
void engine_control_cancel();
// After a feed jam: the user has put the paper right in the tray.
void engine_control_try_again();
// MSG_PREPRINT or its cancel: warms up for a page that will follow, for 30 s at most.
void engine_control_expect_page(bool expected);
void engine_control_set_asleep(bool asleep);
// Stops the engine for good.
void engine_control_shut_down();

// Does whatever has become possible, and reports the status.
void engine_control_advance();
