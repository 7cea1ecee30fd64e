// Stands in for PCL XL's palettes: there are none.
#include "interpreter/graphics/page/language_hooks.h"

std::optional<std::uint8_t> XLgetPatternInk(int, bool)
{
    return std::nullopt;
}
void XLpatternFailed() {}
