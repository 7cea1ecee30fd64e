// wsd_print_events.h: tells subscribers what happens to the printer and its jobs. No call waits.
#pragma once

#include <cstdint>

#include "common/pages/status/status_words.h"

struct wsd_job;

void wsd_print_events_init();

void wsd_print_send_job_status(std::uint32_t job_id);
void wsd_print_send_job_end(const wsd_job &job);
// Tells the event rate (wsd_events.h), which a client has changed.
void wsd_print_send_event_rate();
// Tells the printer's state, and which conditions begin and end. `word` is the print system's
// status, or another one that a debug command forces.
void wsd_print_send_status(print_status word);
