// ipp_response.h: the response to a request whose operation has run.
#pragma once

#include "common/base/memory/memory.h"
#include "common/services/ipp/ipp_request.h"

struct ipp_response {
    mem_owner<std::uint8_t> data;  // null when memory is short
    std::uint32_t length = 0;
};

ipp_response ipp_build_response(const ipp_req_ctxt_t &req);
