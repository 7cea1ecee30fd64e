// raster_graphics.h: the steps of a PCL 5 raster image, for the commands of this folder.
//
// The settings are in `options`. raster.h has the end of an image.
#pragma once

constexpr int RAS_START_IMPLICITLY = -1;  // at the raster's left margin, in the last mode
constexpr int RAS_START_AT_CURSOR = 1;    // bits of the mode
constexpr int RAS_START_SCALED = 2;

// Does nothing while an image is open or starts are suppressed.
void InitColorRasterGraphics(int mode);

// Decodes the data of the running command into the next plane. The last one prints the row.
void HPrasterTransfer(bool isLastPlane);

void HPrasterYOffset(int rows);
void HPrasterSeedSource(int offset);

void HPrasterAllowStart();  // undoes HPrasterSuppress()
void HPrasterReset();       // drops the image, and forgets the last mode
