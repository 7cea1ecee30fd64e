// raster_graphics.h: the steps of a PCL 5 raster image, for the commands of this folder.
//
// The settings are in `options`. raster.h has the end of an image.
#pragma once

// Bits of the mode in which an image starts. Without the first, it starts at the left edge of the
// page.
constexpr int RAS_START_AT_CURSOR = 1;
constexpr int RAS_START_SCALED = 2;

// Instead of a mode, for an image that starts with its first row: the last mode and left margin
// stay in force.
constexpr int RAS_START_IMPLICITLY = -1;

// Starts an image. Does nothing while one is open or starts are suppressed.
void InitColorRasterGraphics(int mode);

// Decodes the data of the running command into the next plane. The last one prints the row. Starts
// an image when none is open.
void HPrasterTransfer(bool isLastPlane);

void HPrasterYOffset(int rows);       // adds white rows to an open image
void HPrasterSeedSource(int offset);  // which plane is the seed row: see HPoptions::seedRowSource

void HPrasterAllowStart();  // undoes HPrasterSuppress()
void HPrasterReset();       // drops the image, and forgets the last mode
