// language_hooks.h: what the device interface asks of the page languages, which define these.
#pragma once

#include <cstdint>
#include <optional>

// PCL 5: converts the palette entry anew and makes it the current colour. False without a palette.
bool HPreapplyForegroundColor(int index);

// PCL 5: makes the render method of the active palette current.
void HPsetRendAlg();

// PCL 5: the amount of ink of a palette entry. HP-GL/2's pen numbers are mapped to entries first.
std::uint8_t HPgetPalInk(int index, bool isPen);

// PCL XL: the amount of ink of an entry in the palette of the brush or of the pen, if it exists.
std::optional<std::uint8_t> XLgetPatternInk(int index, bool brush);

// PCL XL: the current operator ends with InsufficientMemory.
void XLpatternFailed();
