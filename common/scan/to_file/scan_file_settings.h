// scan_file_settings.h: the scanner's settings for a scan to a file.
#pragma once

#include "common/scan/to_file/scan_to_file.h"

struct scanvar;

// Returns a new scanvar for the request. Paper in the feeder is scanned rather than what lies on
// the glass, except for cards. Null when there is no memory, or the settings fit no scan.
scanvar *scan_file_new_scanvar(const scan_to_file_request &request);
