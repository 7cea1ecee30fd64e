// wsd_log.h: the lines of Web Services on Devices in the log.
#pragma once

#include "common/network/log/net_log.h"

#define WSD_LOG(level, ...) LOG_LINE(net_log_wsd, level, __VA_ARGS__)
