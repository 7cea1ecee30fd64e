// log.h: the log lines of the HTTP console.
#pragma once

#include "common/network/log/net_log.h"

constexpr logger_log_id_t dbghttp_log_id = net_log_http_console;
