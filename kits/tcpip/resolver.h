// resolver.h: the DNS resolver, for IPv4 addresses and their names. It keeps no cache.
//
// The servers are asked in turn, three times each, and get 2, 4 and 8 s to answer. So a look-up
// blocks its thread for 14 s a server at worst. It returns 0, one of the TM_DNS errors
// (TM_DNS_ENAME also for a name without an IPv4 address), TM_ETIMEDOUT, TM_ENETUNREACH when there
// is no server or no route to one, or TM_EINVAL for a bad name.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "kits/tcpip/tcpip.h"

// Forgets the servers.
int tfDnsInit();
// Slot 0 is asked first, slot 1 when that hasn't answered in two seconds. There are no others. The
// address 0 empties the slot.
int tfDnsSetServer(std::uint32_t address, unsigned slot);

// Stores the first address of the host. Once `is_cancelled` is true, the look-up ends with
// TM_ETIMEDOUT within a quarter of a second. It also does so after `timeout_ms`, which bounds the
// whole look-up.
int tfDnsGetHostByName(const char *name, std::uint32_t *address,
                       const std::atomic<bool> *is_cancelled = nullptr,
                       std::uint32_t timeout_ms = UINT32_MAX);
int tfDnsGetHostByAddr(std::uint32_t address, std::string *name);
