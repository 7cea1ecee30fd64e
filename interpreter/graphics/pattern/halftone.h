// halftone.h: the thresholds that belong to a render method, and the screen of the page.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/drawing.h"

// The thresholds of the current render method. The cells of a downloaded or adjusted matrix stay
// valid until the next allocation, or as long as a PDItablesBusy exists. When the selected matrix
// does not exist, a built-in one is returned.
PDI1ScreenDesc PDI1getColorDitherThresh();

// The screen of the current render method and object type. Null without memory.
RefPtr<DLScreen> PDI1currentScreen();

// Installs that screen in the open context, unless it is installed already.
DLresult PDI1setScreenDL();
void PDI1forgetInstalledScreen();  // a new context has opened

// Screens are kept for reuse, with the tiles made from them. The first frees those of downloaded
// and adjusted matrices, after a page; the second frees all.
void PDI1releasePageScreens();
void PDI1freeCreatedDLScreens();

struct PDIXLhalftone {
    std::uint8_t method;  // PDIrenderMethod
    std::uint16_t index;  // in the dither table of the method
    PDIipoint anchor;
};

// Selects the method and its matrix, moves the anchor of fill patterns, and installs the screen.
DLresult PDIXLsetHalftone(const PDIXLhalftone &halftone);
