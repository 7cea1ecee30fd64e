// page_state.h: the page environment that PCL 5 and PCL XL share.
//
// Three frames of reference, all with y downward:
//
//   the page bitmap    dots, as the engine prints them, from the corner of the printable area
//   device space       the same axes, from the corner of the logical page: bitmap = device + origin
//   the logical page   what PCL's cursor moves on: turned against the device by `rotation`, and
//                      measured in 1/7200 inch ("piu") or in dots
//
// PCL XL's logical page is the whole paper. The records below belong to the node that runs;
// shared_state.h swaps them at a node switch.
#pragma once

#include <array>
#include <cstdint>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/page/paper.h"
#include "interpreter/render/blit/rop.h"
#include "interpreter/render/surface/color_format.h"

constexpr int PIU_PER_INCH = 7200;
constexpr int DEFAULT_FONT = 23;  // Courier
constexpr std::uint8_t PDI_DEFAULT_ROP = ROP_SOURCE | ROP_PATTERN;

// Fill codes.
constexpr int FILLsolid = -7;  // the current colour; -6 to -1 are the cross-hatch patterns
constexpr int FILLwhite = 0;   // 1 to 99 are shades in percent
constexpr int FILLblack = 100;
constexpr int FILLxlGray = 1;  // PCL XL: the level of PDIXLsetGrayLevel()
constexpr int FILLxlNone = 3;  // PCL XL: a null brush or pen
constexpr int UDFP_MIN = 256;  // user-defined patterns, or PCL XL's raster patterns
constexpr int UDFP_TOP = 32256;

// "None" wherever the index of a PDItable entry is kept.
constexpr std::uint16_t PDI1_NO_ENTRY = 32257;

// Which screen turns grays into dots (pattern/halftone.h).
enum PDIrenderMethod : std::uint8_t {
    RM_NoLPI = 0,         // no method
    RM_BestHalftone = 4,  // 1 to 4 use the halftone of the current object type
    RM_MonoBestHalftone = 5,
    RM_UserHalftone = 6,  // a downloaded matrix
    RM_MonoUserHalftone = 7,
    RM_ClusterHalftone = 8,
    RM_MonoClusterHalftone = 9,
    RM_PCLGrayHalftone = 10,
    RM_HalftoneNum = 12,  // beyond the last method
};

// PDI_FIXEDSPACE moves on by the same distance after every character, the others as the font says.
enum PDIspacing : std::int32_t { PDI_PROPORTIONAL, PDI_FIXED, PDI_FIXEDSPACE, PDI_FIXEDALL };

// Whether user-defined patterns are drawn with the pens that they name, or with the current one.
enum PDIpenMode : std::uint8_t { PDI_USE_UDFP_PEN, PDI_USE_CURRENT_PEN };

enum PDIforeground : std::uint8_t { FG_PLAIN_COLOR, FG_WHITE, FG_BUILTIN_PATTERN, FG_USER_PATTERN };
enum PDIduplex : std::uint8_t { PDI_SIMPLEX, PDI_DUPLEX_LONG_BIND, PDI_DUPLEX_SHORT_BIND };

enum PDIorientation {
    PDI_PORTRAIT,
    PDI_LANDSCAPE,
    PDI_REVERSE_PORTRAIT,
    PDI_REVERSE_LANDSCAPE,
};

// Amounts of ink.
constexpr std::uint8_t INK_WHITE = 0, INK_BLACK = 255;

// Byte 0 is the amount of ink on a gray device, 0 for white; the others are components of colour.
using PDIcolor = std::array<std::uint8_t, 5>;

// What a PCL reset returns to its initial value, and what a macro call saves.
struct PDI1state {
    int orientation = PDI_PORTRAIT;  // PDIorientation
    PDIipoint offset{};              // registration, in dots

    // Text state, kept by the font store.
    std::int32_t fontNumber = DEFAULT_FONT;
    std::uint16_t textFlags = 0;    // how text is underlined
    std::int32_t textPath = 0;      // 1 is vertical
    std::int32_t obliqueFlag = 0;   // 1 slants two-byte fonts
    std::int8_t strokeWeight = 0;   // lighter two-byte fonts are made bolder
    PDIrotation trotate = RotNone;  // the print direction
    PDIspacing spacingMode = PDI_PROPORTIONAL;
    float spacing_piu = 720;       // from one character to the next
    std::int16_t rightMargin = 0;  // dots; 0 is the edge of the page, PDI_NO_MARGIN none
    float pointSize = 40;          // in 1/40 point

    std::int16_t characterFill = FILLblack;
    std::int16_t areaFill = FILLblack;
    bool sourceOpaque = false;
    bool patternOpaque = false;
    std::uint8_t rop = PDI_DEFAULT_ROP;
    PDIrotation graphicsRotation = RotNone;
    PDIipoint unitsPerInch{300, 300};  // PCL units

    // The fill that was installed last.
    PDIforeground foregroundKind = FG_PLAIN_COLOR;
    PDIpenMode patternPenMode = PDI_USE_UDFP_PEN;

    std::uint8_t renderMethod = RM_BestHalftone;
    bool monochrome = false;
    std::uint16_t udditherID = 0;  // in the table of user or of adjusted dither matrices
    DLcolorFormat colorFormat = colorFormatIllegal;
    PDIcolor color{};
    bool foregroundIsDefaultBlack = true;  // until PCL 5 selects a colour

    std::uint8_t xlGrayLevel = 0;    // 0 is black
    bool xlPaintsWithBrush = false;  // else with the pen: whose palette a pattern uses
};

// The page layout that is derived from the settings. A reset does not clear it.
struct PDI1pageState {
    PDIpaperRecord currentPaper;

    // The paper is fed long edge first. A portrait page is then turned, and PDI1rotatePoint() puts
    // the edges of shapes one dot too far left. Code that paints PCL 5's shapes makes up for that.
    bool LongScanPaper;

    PDIrotation rotation;  // from the logical page to device space
    PDIipoint size;        // of the logical page, in dots along the device's axes
    PDIipoint origin;      // of the logical page in the page bitmap

    PDIipoint cursor;           // piu on the logical page
    PDIipoint cursorDots;       // the same in dots
    PDIrotation textDirection;  // rotation plus print direction

    std::uint16_t copies;     // pages with 0 are dropped
    std::uint16_t outputBin;  // a value id of the option manager
    PDIduplex duplex;

    PDIipoint anchor;    // of fill patterns, in device space
    bool fillIsPending;  // the next drawing installs the fill and its anchor in the context
};

// How PCL 5 runs inside PCL XL.
enum PDI1passage : std::uint8_t {
    PDI1_NO_PASSAGE,
    PDI1_PCL_SNIPPET,  // on a page that PCL XL began: the page settings are locked
    PDI1_PCL_JOB,
};

// State that a node switch neither saves nor restores.
struct PDI1globalState {
    PDI1passage passage;
    bool duplexBackSide;  // the next page is the back of a sheet
    int copySign = 1;     // -1 collates
    int driver;           // output driver of the job

    // PCL 5 holds a blank page back until something is drawn on the next one.
    bool suppressBlankPages;
    bool deferredFormFeed;

    PDIipoint unit{24, 24};  // a PCL unit, in piu
    bool cursorSnap;         // cursor positions are rounded to whole units

    PDIrotation baseRotation;       // of cross-hatch patterns
    PDIrotation userRotation;       // of user-defined patterns
    std::uint32_t colorGeneration;  // changes with the palettes and their conversion

    bool pixelPlacementEnabled;  // see PDI1setPixelPlacement()
    bool pixelPlacementRequested;
};

extern PDI1state PDI1;
extern PDI1pageState PDI1page;
extern PDI1globalState PDI1global;
extern PDIipoint PDI1res;  // dots per inch

inline bool PDI1settingsLocked()
{
    return PDI1global.passage == PDI1_PCL_SNIPPET;
}

// Dots per inch along the axes of the logical page.
inline PDIipoint PDI1logicalResolution()
{
    return PDIturnSize(PDI1res, PDI1page.rotation);
}

// Levels of the trace mask of DBGPDI1.
constexpr std::uint32_t PDI1_TRACE_ROTATION = 0x4;
constexpr std::uint32_t PDI1_TRACE_LIFE = 0x10;
constexpr std::uint32_t PDI1_TRACE_PAGE = 0x40;
constexpr std::uint32_t PDI1_TRACE_STATE = 0x80;
constexpr std::uint32_t PDI1_TRACE_MOVES = 0x100;
