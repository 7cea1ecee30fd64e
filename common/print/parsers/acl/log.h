// log.h: the log lines of the service commands.
#pragma once

#include "common/base/debug/logger.h"

#define ACL_LOG(level, ...) LOG_LINE(logger_id(LOG_SYSTEM), level, __VA_ARGS__)
