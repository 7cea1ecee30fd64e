#include "common/system/strings/string_tables.h"

namespace {

constexpr string_texts date_texts[] = {
    {0x38, {" AM", " 上午", " 上午"}},  // string_before_noon
    {0x39, {" PM", " 下午", " 下午"}},  // string_after_noon
};

// Nobody asks for texts of tables 0 and 1.
constexpr string_table tables[] = {{}, {}, date_texts};

}  // namespace

constinit const std::span<const string_table> string_tables{tables};
