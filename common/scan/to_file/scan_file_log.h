// scan_file_log.h: how scans to a file write into the log.
#pragma once

#include "common/base/debug/logger.h"

#define SCAN_FILE_LOG(...) LOG_LINE(logger_id(LOG_SCAN), LOG_INFO, __VA_ARGS__)
