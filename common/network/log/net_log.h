// net_log.h: the submodules of the logger's module NETWORK.
#pragma once

#include "common/base/debug/logger.h"
#include "common/base/debug/memlog.h"

constexpr logger_log_id_t net_log_iface = logger_id(LOG_NETWORK, 0);
constexpr logger_log_id_t net_log_link = logger_id(LOG_NETWORK, 1);
constexpr logger_log_id_t net_log_net_io = logger_id(LOG_NETWORK, 2);
constexpr logger_log_id_t net_log_raw_io = logger_id(LOG_NETWORK, 3);
constexpr logger_log_id_t net_log_print = logger_id(LOG_NETWORK, 4);
constexpr logger_log_id_t net_log_scan = logger_id(LOG_NETWORK, 5);
constexpr logger_log_id_t net_log_sm_job = logger_id(LOG_NETWORK, 6);
constexpr logger_log_id_t net_log_ipp = logger_id(LOG_NETWORK, 7);
constexpr logger_log_id_t net_log_gcpp = logger_id(LOG_NETWORK, 8);  // cloud printing
constexpr logger_log_id_t net_log_wsd = logger_id(LOG_NETWORK, 9);
constexpr logger_log_id_t net_log_telnet = logger_id(LOG_NETWORK, 10);
constexpr logger_log_id_t net_log_mdns = logger_id(LOG_NETWORK, 11);
constexpr logger_log_id_t net_log_httpc = logger_id(LOG_NETWORK, 12);
constexpr logger_log_id_t net_log_email = logger_id(LOG_NETWORK, 13);
constexpr logger_log_id_t net_log_ftp = logger_id(LOG_NETWORK, 14);
constexpr logger_log_id_t net_log_wifi = logger_id(LOG_NETWORK, 15);
constexpr logger_log_id_t net_log_http_console = logger_id(LOG_NETWORK, 16);

// Their names in the "logger" command, by number.
inline constexpr const char *net_log_submodule_names[] = {
    "iface", "link",   "net_io", "raw_io", "print", "scan", "sm_job", "ipp",          "gcpp",
    "wsd",   "telnet", "mdns",   "httpc",  "email", "ftp",  "wifi",   "http_console",
};

// Log lines of "iface", which the sockets and the small services use as well, of "link" and of
// "email".
#define NET_LOG(level, ...) LOG_LINE(net_log_iface, level, __VA_ARGS__)
#define NET_LINK_LOG(level, ...) LOG_LINE(net_log_link, level, __VA_ARGS__)
#define EMAIL_LOG(level, ...) LOG_LINE(net_log_email, level, __VA_ARGS__)

// A routine step of an interface, which a user needn't see. It always goes to the log in memory,
// and to the console from LOG_INFO on.
template <typename... Arguments>
void net_log_step(const char *format, Arguments... arguments)
{
    logger_memlog_printf(format, arguments...);
    NET_LOG(LOG_INFO, format, arguments...);
}
