// wifi_log.h: the log of the Wi-Fi layer.
#pragma once

#include "common/network/log/net_log.h"

#define WIFI_LOG(level, ...) LOG_LINE(net_log_wifi, level, __VA_ARGS__)
