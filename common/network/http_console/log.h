// log.h: the log lines of the HTTP console.
#pragma once

#include "common/network/log/net_log.h"

#define DBGHTTP_LOG(level, ...) LOG_LINE(net_log_http_console, level, "\nCONSOLE: " __VA_ARGS__)
