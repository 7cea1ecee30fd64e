// media.h: the paper, tray, bin and media type that the attributes of BeginPage ask for.
//
// What the printer doesn't have gives a warning, and the default takes its place.
#pragma once

#include <optional>

#include "interpreter/graphics/page/paper.h"

// None unless the attributes hold either a size or a custom size that can be printed.
std::optional<PDIpaperRecord> XLgetMediaSize();

// These do nothing without their attribute.
void XLsetMediaSource();
void XLsetMediaDestination();
void XLsetMediaType();
