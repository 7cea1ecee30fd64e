// block_fixture.h: service commands for tests, as a host sends them.
#pragma once

#include <string>

#include "common/system/pipes/acl.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/big_endian.h"

inline const std::string enter_acl = exit_language + "@PJL ENTER LANGUAGE=ACL\n";

// A command's 16 bytes: the mark, the code and three words.
inline std::string acl_block(std::uint16_t code, std::uint32_t first = 0, std::uint32_t second = 0,
                             std::uint32_t third = 0)
{
    return big_endian(acl_prefix, 2) + big_endian(code, 2) + big_endian(first) +
           big_endian(second) + big_endian(third);
}
