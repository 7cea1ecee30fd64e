// capture.h: what the console has printed, for the next GET.
#pragma once

#include <cstdint>

#include "common/network/http/http_resource.h"

// Begins to collect.
void dbghttp_capture_start();
// Sends all of it as data of the answer, and returns its length. When memory is short, it stays for
// the next call and the result is 0; when the client has gone, it is lost.
std::uint32_t dbghttp_send_capture(http_request_t request);
