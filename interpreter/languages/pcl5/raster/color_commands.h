// color_commands.h: PCL 5's colour commands, and HP-GL/2's access to the same palette.
//
// All of these work on the active palette. A command that is out of range, or that finds no memory,
// changes nothing. The device interface's own calls are in graphics/page/language_hooks.h,
// and the life cycle is in raster.h.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "interpreter/languages/pcl5/raster/palette.h"

enum PALcontrol {
    PAL_DELETE_STORE = 0,
    PAL_DELETE_STACK = 1,
    PAL_DELETE = 2,  // this one and the next need the control ID
    PAL_COPY = 6,
};

void HPsetSimplePal(int value);  // 1, 3 for RGB or -3 for CMY
void HPSelectPalette(int id);
void HPPaletteControl(int operation, int controlID);
void HPPushPopPalette(int value);
void HPAssignColorIndex(const PALcomponents &components, int index);
void HPsetForegroundColor(int index);
void HPChooseRendAlg(int algorithm);

// These take the whole data block of their command, of any length.
void HPConfImageData(std::span<const std::uint8_t> data);
void HPsetDriverConfiguration(std::span<const std::uint8_t> data);
void HPdownloadDitherMatrix(std::span<const std::uint8_t> data);

// Until a job uses colour, its rasters are black and white, and ignore the palette.
void HPsetColorUsed();

// Whether an RGB palette has replaced a CMY one since the last call.
bool HPtakeCMYbeforeRGB();

// Null when memory was lacking.
PALETTE *HPactivePalette();

// For HP-GL/2.
void HPsetGLINPalette();  // 8 pens
int HPgetPalSize();
bool HPfixedPal();
bool HPisPalColorWhite(int pen);
bool HPResizePal(int pens, float defaultWidth);
void HPSetDefaultPalColors(int first, int last, bool penOrder);  // a last of -1 is the last pen

// Black and white reference of each channel. Null stands for 0 and 255.
void HPsetColorRange(const std::array<std::int16_t, 6> *references);

// A width for each pen, or null. Valid until the next call of this header.
float *GetPalGLpenWidth(float defaultWidth);
