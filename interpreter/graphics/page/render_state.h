// render_state.h: the current colour, raster operation and transparency, and the settings that are
// kept for each type of object.
//
// PDI1setcolorApply(), PDI1applyColor(), PDI1setcolorrend(), PDIopcode() and PDItransparent() first
// draw what is pending (underlining, raster rows), so that it gets the old value.
#pragma once

#include <array>
#include <cstdint>

#include "interpreter/graphics/page/page_state.h"
#include "interpreter/render/surface/result.h"

enum PDIobjectType : std::uint8_t { PDI_NO_OBJECT, PDI_TEXT, PDI_VECTOR, PDI_RASTER };

// The device's own halftones, by the number of lines an inch.
enum PDIhalftone : std::uint8_t { PDI_HIGH_LPI = 1, PDI_MEDIUM_LPI, PDI_LOW_LPI };

constexpr int RM_AdaptiveHTLimit = 2;  // adaptive halftoning is 0 or 1

// Outlasts a PCL reset. The arrays are indexed by object type.
struct PDI1renderState {
    PDIobjectType _currObjType = PDI_NO_OBJECT;
    std::array<std::uint8_t, 4> halftone{};  // PDIhalftone; 0 when not set

    // Jobs set these two, but a device of one colour doesn't use them. 2 and 4 mean not set.
    std::array<std::uint8_t, 4> adaptiveHalftoning{2, 2, 2, 2};
    std::uint8_t colorTrapping = 4;

    std::array<std::uint8_t, 4> colorTreatment{};  // a csColorTreatment each
    std::uint8_t foregroundTreatment = 0;          // that the foreground colour was converted with
    std::int32_t foregroundIndex = -1;             // its entry in PCL 5's palette
};

extern PDI1renderState PDI1nr;

void PDI1resetColorState();

void PDI1setObjectType(PDIobjectType objectType);
PDIobjectType PDI1getObjectType();
void PDI1setHalftone(PDIobjectType objectType, int halftone);
int PDI1getHalftone(PDIobjectType objectType);
int PDI1getCurrentHalftone();
void PDI1setAdaptiveHalftoning(PDIobjectType objectType, int adaptiveHalftoning);
void PDI1setColorTreatment(PDIobjectType objectType, int rendIntent);
int PDI1getColorTreatment(PDIobjectType objectType);
int PDI1getCurrentColorTreatment();

// Before each object is drawn: selects its type and the halftone screen that goes with it.
void PDI1beginObject(PDIobjectType objectType);

// The option RENDERMODEL becomes the colour format of the device and of PCL.
void PDI1takeRenderModel();
void PDI1setColorFormat(DLcolorFormat format);

// A null colour is black. With `apply` it goes to the drawing context too. False when the colour
// wasn't taken: the device isn't gray, or without `apply`, the colour is the current one already.
bool PDI1setcolor(const PDIcolor *color, bool apply);
bool PDI1setcolorApply(const PDIcolor *color);  // with `apply`
bool PDI1setcolorQuiet(const PDIcolor *color);  // without
void PDI1applyColor();                          // sends the current colour to the context

// For callers that save the colour and restore it.
PDIcolor PDI1getPaintState();
void PDI1setPaintState(const PDIcolor &color, bool apply);

void PDI1setcolorrend(int renderMethod);
void PDI1bumpColorGeneration();  // a palette or its conversion has changed

void PDIopcode(std::uint8_t rop);
void PDItransparent(bool sourceOpaque, bool patternOpaque);

// These pass the value to the drawing context, if there is one and its value differs. They leave
// PDI1 unchanged.
DLresult PDIRsetopcode(std::uint8_t rop);
DLresult PDIRsettransparency(bool sourceOpaque, bool patternOpaque);
DLresult PDI1sendPaintModes();  // both, as PDI1 has them

// Each a PDIhalftone; others count as 0.
void PDIRsetObjectHalftones(int text, int vector, int raster);

// Edges follow the CenterPixel rule while it is both enabled and requested.
void PDI1setPixelPlacement(bool requested);
void PDI1enablePixelPlacement(bool enabled);
bool PDI1pixelPlacementEnabled();
int PDI1pixelPlacementMode();  // 2 while it is in force, else 0
