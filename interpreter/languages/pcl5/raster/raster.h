// raster.h: what the rest of PCL 5 asks of raster graphics, palettes and colour.
#pragma once

#include "interpreter/languages/pcl5/commands.h"

// The groups "*r", "*b", "*t", "*m" and "*o", and the colour and palette commands of "*v", "*p" and
// "&p".
extern const HPcommandTable HPrasterCommands;

bool HPrasterActive();
void HPrasterEnd();  // nothing when no image is open

// Before a relative vertical move while an image is open: puts the cursor below its rows.
void HPrasterUpdateCursor();

// The logical operation 0 came while an image was open: no further image starts until the job ends
// raster graphics.
void HPrasterSuppress();

// When PCL 5 starts: sets the initial colours, with a palette of black and white. Returns false
// when memory is short.
bool HPcolorProlog();
// When PCL 5 ends: drops an open image, and frees all palettes.
void HPcolorEpilog();

// Colour's part of the printer reset. Call it after `options` and `parse` have their initial
// values. No image is open.
void HPcolorReset();

// Around a macro call or an overlay, `depth` below HP_SAVED_ENVIRONMENTS.
void HPsavePaletteEnv(int depth);
void HPrestorePaletteEnv(int depth);
void HPsetOverlayPalette();  // black and white, with black in the foreground
