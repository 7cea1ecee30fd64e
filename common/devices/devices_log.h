// devices_log.h: the log of the device drivers. Some drivers have a submodule of their own.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t devices_log_id = logger_id(LOG_DEVICES);
