// panel_log.h: where the panel's modules log.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t panel_log_id = logger_id(LOG_CNTRL_PANEL);
