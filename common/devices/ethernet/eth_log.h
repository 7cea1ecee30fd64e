// eth_log.h: the Ethernet drivers log as a part of the network's link layer, whose net_log_link has
// the same value.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t eth_log_id = logger_id(LOG_NETWORK, 1);

#define ETH_ERROR(...) LOG_LINE(eth_log_id, LOG_ERR, __VA_ARGS__)
#define ETH_INFO(...) LOG_LINE(eth_log_id, LOG_INFO, __VA_ARGS__)
#define ETH_TRACE(...) LOG_LINE(eth_log_id, LOG_DEBUG, __VA_ARGS__)
