// escl_log.h: the service's lines in the log.
#pragma once

#include "common/network/log/net_log.h"

#define ESCL_LOG(level, ...) LOG_LINE(net_log_scan, level, __VA_ARGS__)
