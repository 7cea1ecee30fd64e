// scan_channel.h: sends the printer's messages to a scanning computer, and takes its requests.
//
// The functions that send return 0, or a negative value when the host has gone or memory is short:
// the session can't go on then, since a part of a message may be missing.
#pragma once

#include <string>

#include "common/base/memory/memory.h"
#include "common/scan/to_host/scan_wire.h"

struct IOReg;

// --- messages. `status` is for answers; with e_AbortJob it tells why the job has ended.

// Sends a header alone. `message` is a scan_pkt_message, or whatever number the host has asked
// with.
int send_cmd(IOReg *pipe, std::uint32_t message, scan_pkt_status status = e_Success,
             std::uint32_t param1 = 0);
// For GetScanJobSettings and e_StartJob.
int scanapp_send_settings(IOReg *pipe, scan_pkt_message message,
                          const scan_job_settings_t &settings);
int send_platform_string(IOReg *pipe);

// These take over the buffer, which comes from mem_malloc(), also when they fail. A blob has
// calibration data.
int send_data_blob(IOReg *pipe, void *data, std::uint32_t length);
// `row` counts the rows of the strip's data type that this page has had before.
int scanapp_send_plane_data(IOReg *pipe, const scan_page_size &size, const scan_rows &strip,
                            std::uint32_t row);

// --- remote scans, whose pages travel as JPEG files. `rows` counts those of the page so far.

// Tells how far the page is, with each strip that goes into its file.
int scanapp_send_heartbeat(IOReg *pipe, const scan_page_size &size, std::uint32_t strip_rows,
                           std::uint32_t rows);
// Begins the file. Its `file_length` bytes must follow in pieces.
int scanapp_send_page_header(IOReg *pipe, const scan_page_size &size, std::uint32_t rows,
                             std::uint32_t file_length);
int scanapp_send_piece(IOReg *pipe, mem_owner<void> piece, std::uint32_t length);

// --- input

// Drops what has come already, at most 1 KiB.
void scanapp_flush_pipe(IOReg *pipe);

// What the host is sending: a request with its record, or an image-quality file. It is gathered
// piece by piece, so that a slow host holds up nobody.
class scan_input {
public:
    enum result { incomplete, request, siq_file, broken };

    // Takes what has come since the last call. A file ends with its mark, or when nothing has come
    // for ten seconds. `broken`: the host has gone, a file is over 1 MiB, or a request's record
    // doesn't come.
    result read(IOReg *pipe);
    // The whole request or file, until the next read().
    std::string_view text() const { return text_; }
    // Whether a request or file has begun, and isn't whole yet.
    bool is_incomplete() const { return !is_whole_ && !text_.empty(); }

private:
    result judge();

    std::string text_;
    bool is_whole_ = false;
    std::uint32_t last_piece_ = 0;  // in ticks
};
