#include "common/system/strings/string_tables.h"

namespace {

constexpr string_texts date_texts[] = {
    {string_text_index(string_before_noon), {" AM", " 上午", " 上午"}},
    {string_text_index(string_after_noon), {" PM", " 下午", " 下午"}},
};

// Nobody asks for texts of tables 0 and 1.
constexpr string_table tables[] = {{}, {}, date_texts};

}  // namespace

constinit const std::span<const string_table> string_tables{tables};
