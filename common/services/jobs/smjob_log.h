// smjob_log.h: the network job manager's log lines.
#pragma once

#include "common/network/log/net_log.h"

#define SMJOB_LOG(level, ...) LOG_LINE(net_log_sm_job, level, __VA_ARGS__)
