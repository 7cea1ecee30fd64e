// scan_messages.h: what a scan client and the scan manager say to each other, through the router.
//
//     client                                  scan manager
//       | <- MSG_RESOURCES, MSG_ACKRECIPE: from the job manager: the scanner is the client's
//       | -- MSG_SCAN_JOBSTART (scanvar) ------> |
//       | <- MSG_SCAN_SIZE --------------------- |   once
//       | <- MSG_SCAN_PAGESTART ---------------- |   for each page
//       | <- MSG_SCAN_PLANEDATA ---------------- |      rows, until the buffer that is marked last
//       | <- MSG_SCAN_PAGEEND ------------------ |
//       | <- MSG_SCAN_JOBEND (scanvar) --------- |   this scan is over
//       | -- MSG_SCAN_JOBSTART ----------------> |   for one more scan of the same job, or
//       | -- MSG_SCAN_JOBEND ------------------> |   to give the scanner back
//
// The job is one whose class names the client's resource after resource_scanner (see
// common/system/jobs). The client returns its own grant itself.
//
// Who owns what: the scanvar is lent with MSG_SCAN_JOBSTART, and the client's again with
// MSG_SCAN_JOBEND. Buffers of rows belong to the client, which frees them with mem_free() soon:
// the scanner stops while it has no memory.
//
// The end can come early. When anybody cancels the job, or the scan fails, the client gets
// MSG_CANCELJOB from the job manager instead of MSG_SCAN_JOBEND. The scanner has then let go of the
// scanvar, and no message of the scan comes after.
//
// A client that reads its mailbox slowly holds the scanner back, and nobody else.
//
// With scanvar::capture_cal, MSG_SCAN_DATABLOB brings the calibration's results, and no page comes:
// see common/scan/calibration/cal_metadata.h.
#pragma once

#include "common/scan/buffers/scan_data_type.h"
#include "common/system/router/router.h"

// MSG_SCAN_SIZE: all pages of the scan have this size.
struct scan_page_size {
    std::uint32_t padded_pixels;  // of a row in the buffers
    std::uint32_t pixels;         // without the padding
    std::uint32_t rows;
    std::uint32_t bits_per_pixel;

    std::uint32_t bytes_per_row() const { return padded_pixels * bits_per_pixel / 8; }
};

// MSG_SCAN_PLANEDATA: rows of one page, from top to bottom.
struct scan_rows {
    std::uint8_t *data;  // for mem_free()
    std::uint32_t rows;
    std::uint32_t max_rows;  // that the buffer has room for
    scan_data_type type;
    std::uint8_t page_side;  // 0, or 1 for the back of a sheet
    bool last;               // of the page
};

scan_page_size scan_page_size_of(const MESSAGE &message);
scan_rows scan_rows_of(const MESSAGE &message);

// For who sends them. The type is left to the caller.
MESSAGE scan_message_of(const scan_page_size &size);
MESSAGE scan_message_of(const scan_rows &rows);

struct scanvar;
// Starts a scan, and lends its settings to the scan manager.
void scan_send_job_start(MODULE_ID client, scanvar *settings);
// Gives the scanner back.
void scan_send_job_end(MODULE_ID client);
