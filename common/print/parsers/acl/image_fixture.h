// image_fixture.h: firmware images for tests. Their layout is in docs/acl.md.
#pragma once

#include <string>

#include "testing/big_endian.h"
#include "testing/host_tool.h"

inline std::string firmware_image(const std::string &payload)
{
    constexpr std::size_t digest_offset = 32;
    std::string head = "BRFW" + big_endian(payload.size()) + "3.2.5.0";
    head.resize(digest_offset);
    return head + run_host_tool("openssl dgst -sha256 -binary", head + payload) + payload;
}
