// print_job_info.h: what a port and the print jobs that come through its pipe tell each other: the
// ticket and a cancel go to the jobs, events and counts come back.
//
// A port that wants this creates a record for each connection, before it connects the pipe, and
// releases it when the connection is over. Jobs go on printing after the pipe has finished and keep
// their own reference, so the events of one connection never reach the next. One connection may
// carry several jobs: all is out when the pipe has finished and `open_jobs` is 0.
#pragma once

#include <cstdint>

#include "common/pages/media/media.h"

struct IOReg;
struct PrintJobInfo_t;

enum class print_scaling : std::uint8_t { automatic, auto_fit, fill, fit, none };

// How a picture lies on the paper, with IPP's numbers.
enum class print_orientation : std::uint8_t {
    automatic = 0,
    portrait = 3,
    landscape = 4,
    reverse_landscape = 5,
    reverse_portrait = 6,
};

// What a protocol says beside the document. 0 leaves a value to the document and the print
// settings.
struct print_ticket {
    std::uint32_t copies = 0;  // 1 leaves the number to the document, too
    bool collate = true;
    media_size_t media_size = media_size_default;
    media_dims custom_size;  // for media_custom
    media_type_t media_type = media_type_default;
    print_scaling scaling = print_scaling::automatic;
    print_orientation orientation = print_orientation::automatic;
    // The protocol marks the document's end. Until then, a silent host still has some of it.
    bool end_is_marked = false;
};

// Each job has one `started`, and then one of `completed`, `aborted`, `canceled` and `interrupted`.
// `started` is reported in the parser's thread, so before the pipe finishes; the others in the job
// manager's.
enum class print_job_event : std::uint8_t {
    started,
    paused,  // the printer waits for the user
    completed,
    aborted,
    canceled,
    sheet_completed,
    resumed,
    interrupted,  // because the printer is being switched off; print_end_interrupted says so too
};

enum print_end_reason : std::uint8_t {
    print_end_normal = 0,
    print_end_unsupported = 1,   // the printer can't print a document of this kind or size
    print_end_format_error = 2,  // damaged or cut short
    print_end_interrupted = 3,   // the host has stopped sending, or should send it again
};

// Must not wait for the print path.
using print_job_listener = void (*)(print_job_event event, PrintJobInfo_t *info, void *context);

struct PrintJobInfo_t {
    print_ticket ticket;  // written by the port before it connects the pipe

    // Up to date when the listener is called.
    std::uint32_t open_jobs = 0;
    std::uint32_t sheets_completed = 0;              // of all its jobs
    print_end_reason end_reason = print_end_normal;  // of the first job that was aborted
    bool cancel_requested = false;

    print_job_listener listener = nullptr;
    void *context = nullptr;
    std::uint32_t references = 1;
};

// --- for ports

// Gives the pipe a fresh record, in the place of the one that it has. Null when memory is short.
PrintJobInfo_t *print_job_info_create(IOReg *pipe);
// Takes the record from the pipe. Its listener isn't called any more when this returns.
void print_job_info_destroy(IOReg *pipe);

void print_job_info_listen(PrintJobInfo_t *info, print_job_listener listener, void *context);
// Cancels the record's job wherever it is, and those that follow. The port should end its data too.
void print_job_info_cancel(PrintJobInfo_t *info);

// --- for the print path. A null record is ignored.

PrintJobInfo_t *print_job_info_retain(PrintJobInfo_t *info);
void print_job_info_release(PrintJobInfo_t *info);
// Counts the event and tells the listener.
void print_job_info_report(PrintJobInfo_t *info, print_job_event event);
// What becomes of a job that the system job manager cancels or refuses now.
print_job_event print_job_info_outcome_of_cancel();
// Keeps the first reason.
void print_job_info_set_end_reason(PrintJobInfo_t *info, print_end_reason reason);
