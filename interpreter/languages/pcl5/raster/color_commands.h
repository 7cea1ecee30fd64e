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

// Makes a fixed palette active: 1 is black and white, 3 the eight colours of RGB, -3 those of CMY.
void HPsetSimplePal(int value);
void HPSelectPalette(int id);
void HPPaletteControl(int operation, int controlID);  // a PALcontrol
void HPPushPopPalette(int value);                     // 0 pushes, 1 pops
void HPAssignColorIndex(const PALcomponents &components, int index);
void HPsetForegroundColor(int index);
void HPChooseRendAlg(int algorithm);  // a PDIrenderMethod, up to RM_PCLGrayHalftone

// These take the whole data block of their command, of any length.
void HPConfImageData(std::span<const std::uint8_t> data);
void HPsetDriverConfiguration(std::span<const std::uint8_t> data);
void HPdownloadDitherMatrix(std::span<const std::uint8_t> data);

// Until a job uses colour, its rasters are black and white, and ignore the palette.
void HPsetColorUsed();

// Whether the last RGB palette that a job configured has replaced a CMY one. True only once.
bool HPtakeCMYbeforeRGB();

// Null when memory was lacking.
PALETTE *HPactivePalette();

// HP-GL/2's access: the entries of the palette are its pens.
void HPsetGLINPalette();  // 8 pens, as after IN
int HPgetPalSize();       // 0 without memory
bool HPfixedPal();        // made by HPsetSimplePal(): jobs can't change its colours
bool HPisPalColorWhite(int pen);

// To the next power of two. New pens get the default width. False without memory.
bool HPResizePal(int pens, float defaultWidth);

// See PALETTE_SetDefaultColors().
constexpr int HP_LAST_PEN = -1;
void HPSetDefaultPalColors(int first, int last, bool penOrder);

// For each channel, the component that stands for black and that for white. Null means 0 and 255.
void HPsetColorRange(const std::array<std::int16_t, 6> *references);

// A width for each pen, which is the default until it is set; or null without memory. Valid until
// the next call of this header.
float *GetPalGLpenWidth(float defaultWidth);
