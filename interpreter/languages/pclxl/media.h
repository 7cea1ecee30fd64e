// media.h: the paper, tray, bin and media type that the attributes of BeginPage ask for.
//
// What the printer doesn't have gives a warning, and the printer's own setting takes its place. An
// unknown media type is ignored.
#pragma once

#include <optional>

#include "interpreter/graphics/page/paper.h"

// None unless the attributes hold either a size or a custom size that can be printed. The page then
// has the paper of the one before, or the printer's own setting.
std::optional<PDIpaperRecord> XLgetMediaSize();

// These do nothing without their attribute.
void XLsetMediaSource();
void XLsetMediaDestination();
void XLsetMediaType();
