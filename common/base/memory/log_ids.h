// log_ids.h: the log ids of the memory manager.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t mlim_log_id = logger_id(LOG_SYSTEM, 24);
constexpr logger_log_id_t mem_log_id = logger_id(LOG_SYSTEM, 25);
