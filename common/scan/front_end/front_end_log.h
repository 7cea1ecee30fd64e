// front_end_log.h: where the front end and its coprocessor log.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t front_end_log_id = logger_id(LOG_SCAN, 6);
