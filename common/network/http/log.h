// log.h: the log lines of the web server.
#pragma once

#include "common/base/debug/logger.h"

#define HTTP_LOG(level, ...) LOG_LINE(logger_id(LOG_HTTP), level, "HTTP: " __VA_ARGS__)
