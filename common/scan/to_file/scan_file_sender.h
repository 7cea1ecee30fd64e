// scan_file_sender.h: sends scanned pages to a mailbox or an FTP server, as files of the type that
// the user wants.
//
// Both calls wait for the network.
#pragma once

#include <atomic>
#include <span>
#include <string>
#include <vector>

#include "common/network/ftp/ftp.h"
#include "common/scan/manager/scantofile_obs.h"
#include "common/scan/to_file/scan_to_file.h"

struct scan_file_delivery {
    std::vector<std::string> recipients;  // of the mail. None: the files go to the FTP server.
    ftp_destination server;
    scan_file_type type;
    // In bytes of the files, from the request's MaxMailSize. More than that is sent in several
    // mails. Each is a third longer on its way.
    std::uint32_t max_mail_size;
};

// Whether the delivery's server answers, and for a mail, whether an account is set up. Gives up
// once `is_cancelled` is true, which may be null.
bool scan_file_can_send(const scan_file_delivery &delivery, const std::atomic<bool> *is_cancelled);

// `pages` are the paths of JPEG files. Some of them may be gone afterwards. Returns what the user
// is told: SCANTOFILE_SEND_COMPLETE, or what went wrong. Fails soon after `is_cancelled` is true.
scantofile_status EmailorFtpSend(const scan_file_delivery &delivery,
                                 std::span<const std::string> pages,
                                 const std::atomic<bool> &is_cancelled);
