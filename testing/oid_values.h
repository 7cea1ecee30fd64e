// oid_values.h: reads settings and status by number. The test fails when one can't be read.
#pragma once

#include <string>

#include <gtest/gtest.h>

#include "common/settings/oid/oid.h"

inline std::uint32_t number_of(oid_t oid, std::uint32_t index = 0)
{
    std::uint32_t number = 0;
    EXPECT_EQ(oid_get_uint32(oid, index, &number), 0) << "OID " << std::hex << oid;
    return number;
}

inline std::string text_of(oid_t oid, std::uint32_t index = 0)
{
    char text[256] = "";
    EXPECT_EQ(oid_get_string(oid, index, text, sizeof text), 0) << "OID " << std::hex << oid;
    return text;
}
