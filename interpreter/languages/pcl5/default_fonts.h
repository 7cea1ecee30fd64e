// default_fonts.h: the font that the settings name.
#pragma once

#include "interpreter/languages/pcl5/font_selection.h"

// Requests the font of the current settings, as the primary and as the secondary one, and takes
// their line spacing. The HMI becomes the font's own.
void HPDefaultFonts();

// The request takes the font of the default settings.
void HPRequestDefaultFont(HPFontDesc &request);
