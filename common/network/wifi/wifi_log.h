// wifi_log.h: the log of the Wi-Fi layer.
#pragma once

#include "common/base/debug/logger.h"

#define WIFI_LOG(level, ...) LOG_LINE(logger_id(LOG_NETWORK, 13), level, __VA_ARGS__)
