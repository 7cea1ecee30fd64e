// default_fonts.h: the font that the settings name.
#pragma once

#include "interpreter/languages/pcl5/font_selection.h"

// Both requests take the font of the current settings, and the lines their spacing. The HMI becomes
// the font's own.
void HPDefaultFonts();

// The request takes the font of the default settings.
void HPRequestDefaultFont(HPFontDesc &request);
