// ipp_log.h: the IPP server's log lines.
#pragma once

#include "common/network/log/net_log.h"

#define IPP_LOG(level, ...) LOG_LINE(net_log_ipp, level, __VA_ARGS__)
// A line about one request, which its HTTP handle names.
#define IPP_REQ_LOG(level, req, format, ...)                                                       \
    IPP_LOG(level, "IPP: req %d: " format, (req).http __VA_OPT__(, ) __VA_ARGS__)
