// scan_to_file_cmd.h: the debug commands "s2f" and "s2f_c", which start and cancel a scan to a
// file.
#pragma once

#include "common/scan/to_file/scan_to_file.h"

// Like scan_to_file_email_or_ftp(), but the pages lie in `directory` instead of /tmp.
int scan_to_file_start_job(const char *directory, const scan_to_file_request &request,
                           const scan_destination &destination,
                           const std::atomic<bool> *is_cancelled = nullptr);

void scan_to_file_cmd_register();
