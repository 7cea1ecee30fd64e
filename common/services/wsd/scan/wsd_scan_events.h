// wsd_scan_events.h: what subscribed computers are told of the scanner and its jobs.
//
// Any thread may post. Only the events' own thread waits for the subscribers.
#pragma once

#include <cstdint>
#include <string>

// The job's newest state; not more often than the event rate allows.
void wsd_scan_post_job_status(std::uint32_t job_id);
// The job's end, and the scanner's state after it.
void wsd_scan_post_job_end(std::uint32_t job_id);

// The scanner's state, when a job has begun, and when one was refused. An open cover and a jam are
// also told when they come and go.
void wsd_scan_post_processing();
void wsd_scan_post_refusal();

// Asks the computer that gets its events at `address` to fetch a scan. Nothing is sent without a
// `client_context`, which tells the computer which of its destinations is meant.
void wsd_scan_post_scan_available(const std::string &address, const std::string &client_context,
                                  const std::string &scan_identifier);

void wsd_scan_events_init();
