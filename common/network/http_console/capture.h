// capture.h: what the console has printed, for the next GET.
#pragma once

#include <cstdint>

#include "common/network/http/http_resource.h"

// Begins to collect.
void dbghttp_capture_start();
// Sends all of it, and returns how much that was. What couldn't be sent for lack of memory stays.
std::uint32_t dbghttp_send_capture(http_request_t request);
