// router_log.h: where the router logs.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t router_log_id = logger_id(LOG_DPRINTF);
