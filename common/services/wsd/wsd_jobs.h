// wsd_jobs.h: the print and scan jobs of Web Services on Devices: those that run, and the last ones
// that have ended.
//
// Jobs are handed out as copies. Nobody holds the lock while sending or waiting.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum class wsd_protocol : std::uint8_t { print, scan };

enum class wsd_state : std::uint8_t {
    aborted,
    canceled,
    completed,
    creating,
    pending,
    pending_held,
    processing,
    processing_stopped,
    started,
    terminating,
};

enum class wsd_reason : std::uint8_t {
    compression_error,
    document_access_error,
    document_format_error,
    document_timeout_error,
    document_transfer_error,
    job_canceled_at_device,
    job_canceled_by_user,
    job_completed_successfully,
    job_completed_with_errors,
    job_completed_with_warnings,
    job_incoming,
    job_password_wait,
    job_printing,
    none,
    printer_stopped,
    unsupported_compression,
    unsupported_document_format,
    invalid_scan_ticket,
    image_transfer_error,
    job_scanning,
    job_scanning_and_transferring,
    job_timed_out,
    job_transferring,
    scanner_stopped,
};

// As the messages have them: "Pending-Held", "JobPrinting".
const char *wsd_job_state_name(wsd_state state);
const char *wsd_job_reason_name(wsd_reason reason);

struct wsd_job {
    std::uint32_t id = 0;
    wsd_protocol protocol = wsd_protocol::print;
    bool active = true;
    wsd_state state = wsd_state::started;
    wsd_reason reason = wsd_reason::none;
    std::string name, user_name, doc_name;
    std::uint32_t koctets_processed = 0;
    std::uint32_t sheets_completed = 0;  // or images scanned
    std::uint32_t num_documents = 0;
    std::time_t created_time = 0, completed_time = 0;  // by the printer's clock
    std::shared_ptr<void> details;                     // what the service keeps with the job
};

// The printer's clock, which has no date: it counts from the start.
std::time_t wsd_get_time();
// The time as a message has it: "1970-01-01T00:01:40Z".
std::string wsd_time_text(std::time_t time);

// How many jobs there may be, and how many of them may have ended.
constexpr std::size_t wsd_most_jobs = 64;
constexpr int wsd_most_ended_jobs = 5;

// Returns the job's id, or 0: there are too many. There is one active scan job at most.
std::uint32_t wsd_new_job(wsd_protocol protocol, const std::string &name,
                          const std::string &user_name, std::shared_ptr<void> details = nullptr);

// Nothing for an unknown id, or another service's job.
std::optional<wsd_job> wsd_find_job(wsd_protocol protocol, std::uint32_t id);

// Has `change` work on the job itself. It holds the lock, so it must not wait, nor call other
// modules. Returns the job as it is then, or nothing for an unknown id.
using wsd_job_change = std::function<void(wsd_job &job)>;
std::optional<wsd_job> wsd_change_job(std::uint32_t id, const wsd_job_change &change);

// Ends the job, and returns it as it is then. Nothing when it has ended already, or for an unknown
// id.
std::optional<wsd_job> wsd_end_job(std::uint32_t id, wsd_state state, wsd_reason reason);

// In the order of their creation; those that have ended, in that of their end.
std::vector<wsd_job> wsd_list_jobs(wsd_protocol protocol);

// Write one job, or all of both services, into the log.
void wsd_job_dump(const char *title, const wsd_job &job);
void wsd_job_dump_all();
