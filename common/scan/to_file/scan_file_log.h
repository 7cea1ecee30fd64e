// scan_file_log.h: the trace of scans to a file.
#pragma once

#include "common/base/debug/logger.h"

#define SCAN_FILE_LOG(...) LOG_LINE(logger_id(LOG_SCAN), LOG_INFO, __VA_ARGS__)
