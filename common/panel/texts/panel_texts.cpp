#include "common/panel/texts/panel_texts.h"

#include <cstddef>

namespace {

constexpr const char *english[] = {
#define TEXT(name, text) text,
#include "common/panel/texts/panel_text_list.inc"
#undef TEXT
};

}  // namespace

const char *panel_text_get(panel_text which)
{
    return english[static_cast<std::size_t>(which)];
}

void Language(std::uint8_t) {}
