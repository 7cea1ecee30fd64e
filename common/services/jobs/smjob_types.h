// smjob_types.h: network jobs in the terms of the PWG semantic model. A job has a ticket, documents
// with a ticket each, and a status. States, orientations and qualities have IPP's numbers.
//
// All records are plain data, copied by value.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "common/base/text/str.h"

constexpr std::size_t SMJOB_MAX_STATE_REASONS = 4;

// The sizes of text fields, their ending zero included.
constexpr std::size_t SMJOB_MAX_NAME_LEN = 256;
constexpr std::size_t SIDES_STR_LEN = 32;
constexpr std::size_t COLOR_MODE_STR_LEN = 16;
constexpr std::size_t PRINT_SCALING_STR_LEN = 16;
constexpr std::size_t PRINT_CONTENT_OPTIMIZE_STR_LEN = 32;
constexpr std::size_t COMPRESSION_STR_LEN = 16;
constexpr std::size_t FORMAT_STR_LEN = 64;

// The ranges of document ids and of job ids. 0 means none.
constexpr std::uint32_t INITIAL_DOC_ID_VALUE = 100;
constexpr std::uint32_t MAX_DOC_ID_VALUE = 65536;
constexpr std::uint32_t smjob_most_job_id = 0x7FFFFFFF;  // the largest integer of IPP

// What the functions return.
constexpr int SMJOB_OK = 0;
constexpr int SMJOB_FAIL = -1;
constexpr int SMJOB_INDEX_END = -11;       // no value has that index, nor any higher one
constexpr int SMJOB_WOULD_BLOCK = -12;     // no scan data came in time
constexpr int SMJOB_ABORTED = -13;         // the scan has ended before it was complete
constexpr int SMJOB_CANCEL_PENDING = -15;  // the job will end as cancelled

// Only print and scan jobs can be created.
enum smjob_type_t : std::uint8_t {
    SMJOB_TYPE_UNSPECIFIED,
    SMJOB_TYPE_PRINT,
    SMJOB_TYPE_SCAN,
    SMJOB_TYPE_FAXIN,
    SMJOB_TYPE_FAXOUT,
};

enum smjob_state_t : std::uint32_t {
    SMJOB_STATE_PENDING = 3,
    SMJOB_STATE_PENDING_HELD,  // until its last document is added
    SMJOB_STATE_PROCESSING,
    SMJOB_STATE_PROCESSING_STOPPED,
    SMJOB_STATE_CANCELED,
    SMJOB_STATE_ABORTED,
    SMJOB_STATE_COMPLETED,
    SMJOB_STATE_PAGE_DONE,  // of scan jobs, after each page; not an IPP state
};

constexpr bool smjob_is_finished(smjob_state_t state)
{
    return state >= SMJOB_STATE_CANCELED && state <= SMJOB_STATE_COMPLETED;
}

enum smjob_reason_t : std::uint8_t {
#define SMJOB_REASON(name, keyword) name,
#include "common/services/jobs/smjob_reasons.def"
};

enum smjob_orientation_t : std::uint32_t {
    SMJOB_ORIENTATION_PORTRAIT = 3,
    SMJOB_ORIENTATION_LANDSCAPE,
    SMJOB_ORIENTATION_REVERSE_LANDSCAPE,
    SMJOB_ORIENTATION_REVERSE_PORTRAIT,
    SMJOB_ORIENTATION_AUTO = 1000,  // the printer chooses
};

enum smjob_quality_t : std::uint32_t {
    SMJOB_QUALITY_DRAFT = 3,
    SMJOB_QUALITY_NORMAL,
    SMJOB_QUALITY_HIGH,
};

enum smjob_resolution_units_t : std::uint8_t {
    SMJOB_RES_UNIT_DOTS_PER_INCH = 3,
    SMJOB_RES_UNIT_DOTS_PER_CM,
};

enum smjob_input_source_t : std::uint8_t {
    SMJOB_INPUT_SOURCE_ADF,
    SMJOB_INPUT_SOURCE_ADF_DUPLEX,
    SMJOB_INPUT_SOURCE_PLATEN,
};

// --- tickets

// Stores a text in a field of a ticket, cut to the field's size.
template <std::size_t size>
void smjob_set_text(char (&field)[size], std::string_view text)
{
    str_copy(field, size, text);
}

struct smjob_resolution_t {
    std::uint32_t x;
    std::uint32_t y;
    smjob_resolution_units_t units;
};

// IPP's media-col. Lengths are in hundredths of a millimetre.
struct smjob_media_col_t {
    std::int32_t x_dimension, y_dimension;
    std::int32_t bottom_margin, left_margin, right_margin, top_margin;
    char media_source[SMJOB_MAX_NAME_LEN];
    char media_type[SMJOB_MAX_NAME_LEN];
    char output_bin[SMJOB_MAX_NAME_LEN];
};

// The printer follows what smjob_to_print_ticket() takes over, and ignores the rest.
struct smjob_print_doc_processing {
    std::uint32_t copies;
    std::uint32_t media_size;  // a media_size_t; 0 leaves it to the document
    std::uint16_t media_type;  // a media_type_t
    smjob_media_col_t media_col;
    bool collate;
    char sides[SIDES_STR_LEN];
    smjob_quality_t quality;
    char color_mode[COLOR_MODE_STR_LEN];
    char print_scaling[PRINT_SCALING_STR_LEN];
    char print_content_optimize[PRINT_CONTENT_OPTIMIZE_STR_LEN];
};

// Ignored: a scan follows the job's user data instead (ippscan_settings.h).
struct smjob_scan_doc_processing {
    smjob_input_source_t input_source;
    char compression[COMPRESSION_STR_LEN];
    char format[FORMAT_STR_LEN];
};

struct smjob_doc_processing {
    smjob_orientation_t orientation;
    smjob_resolution_t resolution;     // ignored
    smjob_print_doc_processing print;  // of print and fax jobs
    smjob_scan_doc_processing scan;    // of scan jobs
    std::uint32_t must_honor[2];       // ignored
};

struct smjob_job_ticket {
    smjob_type_t job_type;
    char job_name[SMJOB_MAX_NAME_LEN];
    char originating_user_name[SMJOB_MAX_NAME_LEN];
    std::uint8_t priority;  // ignored
    smjob_doc_processing processing;
    bool ipp_attribute_fidelity;  // ignored
};

// Gives the next bytes of a document, and waits at most *timeout_ms for any. Returns their number,
// or 0 at the end of the document. A negative result with *timeout_ms set to 0 means that nothing
// came in time; with any other value there, that the rest of the document is lost.
using smjob_recv_func_t = int (*)(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms,
                                  void *user);

struct smjob_doc_ticket {
    char name[SMJOB_MAX_NAME_LEN];
    smjob_recv_func_t recv_func;
    void *recv_user;
    char compression[COMPRESSION_STR_LEN];
    char format[FORMAT_STR_LEN];      // a MIME type
    smjob_doc_processing processing;  // ignored: the job's ticket counts
    // When the sender pauses for too long, the job waits for the document again instead of ending.
    bool may_come_again;
};

// --- status

struct smjob_job_status {
    std::uint32_t job_id;
    std::uint32_t num_documents;
    smjob_state_t state;
    std::uint32_t num_reasons;
    smjob_reason_t reasons[SMJOB_MAX_STATE_REASONS];  // 0 behind the last one
    std::uint32_t koctets_processed;                  // KiB received, rounded up
    std::uint32_t sheets_completed;
};

// The bits of an event mask.
constexpr std::uint32_t SMJOB_EVENT_STATE = 0x1;
constexpr std::uint32_t SMJOB_EVENT_STATE_REASONS = 0x2;
constexpr std::uint32_t SMJOB_EVENT_KOCTETS_PROCESSED = 0x100;
constexpr std::uint32_t SMJOB_EVENT_SHEETS_COMPLETED = 0x200;
// It is the job's turn. A creator that asks for it must answer with smjob_notify_recv_data_ready().
constexpr std::uint32_t SMJOB_EVENT_RECV_DATA_REQUEST = 0x400;
constexpr std::uint32_t SMJOB_EVENT_SCAN_DATA_READY = 0x10000;  // for smjob_retrieve_image()

// Called with all events of one change, if the job's event mask has any of them. It runs in the
// thread that made the change, under the module's lock: it may query jobs, but must not wait, read
// OIDs, or create or cancel a job.
using smjob_status_func_t = void (*)(std::uint32_t job_id, std::uint32_t events, void *user);
