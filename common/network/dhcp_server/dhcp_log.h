// dhcp_log.h: how the sources of the DHCP server log.
#pragma once

#include "common/base/debug/logger.h"
#include "common/network/log/net_log.h"

// What a client or a setting does wrong. Printed only at the logger's most detailed level.
#define DHCPD_DEBUG(...) LOG_LINE(logger_id(LOG_DPRINTF), LOG_DEBUG_H, __VA_ARGS__)
// The server's start, and each packet.
#define DHCPD_TRACE(...) net_log_step(__VA_ARGS__)
