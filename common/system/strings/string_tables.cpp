#include "common/system/strings/string_tables.h"

namespace {

constexpr string_texts date_texts[] = {
    {0x38, {" AM", " 上午", " 上午"}},  // behind the time: hours 0 to 11
    {0x39, {" PM", " 下午", " 下午"}},  // hours 12 to 23
};

constexpr string_table tables[] = {{}, {}, date_texts};

}  // namespace

constinit const std::span<const string_table> string_tables{tables};
