// libcurl_port.h: transfers with libcurl over the printer's own network.
#pragma once

#include <atomic>
#include <cstdint>

#include <curl/curl.h>

// Runs the transfer, whose URL names this server and port. It may open several connections, one
// after the other or at once, but only to there. The calling thread waits, and the others go on.
//
// The transfer's callbacks run outside: see kits/kernel/outside.h. A connection that makes no
// progress for a minute is given up: CURLE_OPERATION_TIMEDOUT. Servers must show a certificate for
// their name, signed by somebody whom this computer trusts, or who is in the file that
// SSL_CERT_FILE names.
//
// Once `is_cancelled` is true, the transfer ends within a second or two. It may be null.
CURLcode libcurl_port_perform(CURL *transfer, const char *server, std::uint16_t port,
                              const std::atomic<bool> *is_cancelled = nullptr);
