// scan_to_file.h: scans documents, and sends them as files to a mailbox, to a group of contacts or
// to an FTP server. One job at a time.
//
// How far it has come, and how it fails, is published as a scantofile_status (see
// scantofile_obs.h):
//
//     SENDING, SEND_COMPLETE, JOB_COMPLETE       a job that goes well
//     USER_INPUT                                 the user is asked for the next page
//
// The pages lie in /tmp until they are sent, and are deleted in any case.
#pragma once

#include <atomic>
#include <cstdint>
#include <variant>

#include "common/settings/addresses/addresses.h"

enum class scan_file_type : std::uint8_t { tiff, jpeg, pdf };
enum class scan_file_color : std::uint8_t { black_and_white, grey, color };
enum class scan_file_size : std::uint8_t {
    a4,
    a5,
    a5_landscape,
    b5,
    full_platen,
    letter,
    card,
    legal,
    folio,
    mm_173_by_249,
};

struct scan_to_file_request {
    scan_file_color colorMode = scan_file_color::color;
    scan_file_size docsize = scan_file_size::a4;
    std::uint32_t dpi = 300;  // 75, 150, 300 or 600
    scan_file_type FileFormat = scan_file_type::pdf;
    std::uint16_t MaxMailSize = 10240;  // in kilobytes. What is longer becomes several mails.
    // After each page from the glass, the user says whether another one follows.
    bool mergescan = false;
};

using scan_destination =
    std::variant<Ftp_tAddress_Book_Contact_Content, tAddress_Book_Contact_Content,
                 tAddress_Book_Contact_Group_Content>;

// Returns 0 when the job has been asked for. -1: another job runs, the resolution is none of the
// four, a group has no members, no mail account is set up, or the server can't be reached, for
// which this waits five seconds. Once `is_cancelled` is true, it no longer waits. It may be null.
int scan_to_file_email_or_ftp(const scan_to_file_request &request,
                              const scan_destination &destination,
                              const std::atomic<bool> *is_cancelled = nullptr);
// The same, but the pages lie in `directory` instead of /tmp.
int scan_to_file_start_job(const char *directory, const scan_to_file_request &request,
                           const scan_destination &destination,
                           const std::atomic<bool> *is_cancelled = nullptr);

// The user's answer when the next page is asked for: it lies on the glass, there is none, or the
// job shall end. e_SCAN_CANCEL works at any time.
enum scan_merge_input : std::uint8_t { e_SCAN_NEXT, e_SCAN_FINISH, e_SCAN_CANCEL };
void scan_to_file_merge_input(scan_merge_input input);

void scan_to_file_init();
