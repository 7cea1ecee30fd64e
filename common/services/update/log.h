// log.h: the log lines of the firmware updates.
#pragma once

#include "common/network/log/net_log.h"

#define HTTPC_LOG(level, ...) LOG_LINE(net_log_httpc, level, __VA_ARGS__)
