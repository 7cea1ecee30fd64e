// state.h: what HP-GL/2 remembers between commands, and from one entry to the next.
//
//     user units --scale--> plotter units --Saved_PCTM--> device space
//
// A plotter unit is 1/1016 inch of the plot; Saved_PCTM turns the plot (RO) and fits it into the
// picture frame. Device space is PCL 5's. The pen is the current point of the device's path.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/device/matrix.h"
#include "interpreter/graphics/stroke/stroke.h"
#include "interpreter/languages/hpgl/hpgl.h"
#include "interpreter/runtime/debug/dbg.h"

// Levels of the trace mask of DBGGL2.
constexpr std::uint32_t GL_TRACE_GLYPHS = 0x2;
constexpr std::uint32_t GL_TRACE_MACROS = 0x4;
constexpr std::uint32_t GL_TRACE_FRAME = 0x8;
constexpr std::uint32_t GL_TRACE_ENTRY = 0x10;
constexpr std::uint32_t GL_TRACE_ENCODED = 0x40;
constexpr std::uint32_t GL_TRACE_WARNINGS = 0x80;
constexpr std::uint32_t GL_TRACE_SCALING = 0x100;
constexpr std::uint32_t GL_TRACE_MATRICES = 0x200;

#define GL_TRACE(level, ...) DBGprint(DBGGL2, GL_TRACE_##level, __VA_ARGS__)

// These name their place in the source.
#define GL_NOTE(text) GL_TRACE(WARNINGS, "%s in %s %d\n", text, __FILE__, __LINE__)
#define GL_NOTE_VALUE(text, value)                                                                 \
    GL_TRACE(WARNINGS, "%s %d in %s %d\n", text, value, __FILE__, __LINE__)
#define GL_WARN(text) DBGwarn(DBGGL2, "%s in %s %d\n", text, __FILE__, __LINE__)

constexpr float PLU_PER_INCH = 1016;
constexpr float PLU_PER_MM = 40;
constexpr float PLU_PER_POINT = PLU_PER_INCH / 72;
constexpr float GL_EPSILON = 0.0004f;  // smaller differences don't count

// The picture frame, as the last entry found it.
struct GLframe {
    PDImatrix page;        // 1/7200 inch on the logical page to device space
    PDImatrix matrix;      // plotter units without RO to device space
    PDIpoint hardClip{};   // the size of the plot, in plotter units without RO
    PDIpoint ratio{1, 1};  // the frame's size divided by the plot's
    int savedOrientation = 0;
    PDIipoint pageOrigin{};  // moves with the registration
};

enum GLscaleType : int { SCALE_ANISOTROPIC, SCALE_ISOTROPIC, SCALE_POINT_FACTOR };

// The parameters of SC.
struct GLscaling {
    PDIpoint scaleP1{}, scaleP2{};  // user coordinates of P1 and P2; or of P1, and the factors
    GLscaleType scaleType = SCALE_ANISOTROPIC;
    float isoLeft = 0.5f, isoBottom = 0.5f;  // shares of the space that an isotropic scale leaves
};

// Types beside LT's -8 to 8: no pattern at all, and LT99, which returns to the last type.
constexpr int LT_SOLID = -99, LT_PREVIOUS = 99;
constexpr int LT_NUMLINETYPES = 9, LT_NUMSEGMENTS = 20;

// Negative types adapt their pattern to each segment. Type 0 draws only dots, at the segments'
// ends.
struct GLLineType {
    int type = LT_SOLID;
    float length = 4;       // percent of the distance from P1 to P2
    bool absolute = false;  // millimetres instead
};

constexpr GLLineType GLsolidLT{};

// Dashes and gaps in turn, as fractions of the pattern.
struct GLlinePattern {
    int dashCount;
    std::array<float, LT_NUMSEGMENTS> entries;
    float lineTypePhase = 0;  // where the next stroke takes the pattern up, in plotter units
};

struct GLlineAttributes {
    PDIlineCap end = PDI_CAP_BUTT;
    PDIlineJoin join = PDI_JOIN_MITERED;
    float miterLimit = 5;
};

enum GLfillType : int {
    FT_SOLID = 1,
    FT_SOLID_ONE_WAY = 2,
    FT_HATCH = 3,
    FT_CROSS_HATCH = 4,
    FT_SHADE = 10,
    FT_RASTER = 11,
    FT_PCL_HATCH = 21,
    FT_PCL_PATTERN = 22,
};

// What areas (FT) or lines (SV) are painted with. Each type keeps its options.
struct GLpaint {
    GLfillType fillType = FT_SOLID;
    int shadeLevel = 50;        // percent
    int fill11Index = 1;        // FT_RASTER: the number that RF gave the pattern
    bool fill11UsePen = false;  // a fill of pens 0 and 1 takes the selected pen for pen 1
    int fill21Index = 1;        // FT_PCL_HATCH: 1 to 6
    int fill22Id = 0;           // FT_PCL_PATTERN: the ID that PCL 5 knows

    bool isHatching() const { return fillType == FT_HATCH || fillType == FT_CROSS_HATCH; }

    // Sets the defaults, which keep the PCL pattern.
    void reset() { *this = {.fill22Id = fill22Id}; }
};

struct GLhatching {
    float hatchSpacing = 0;  // 0 for 1% of the distance from P1 to P2
    float hatchAngle = 0;
    float unit = 1;            // of the spacing, in plotter units
    bool hatchScaled = false;  // the unit follows the scaling
};

constexpr int GL_NO_FONT_ID = -1;
constexpr int GL_STICK_TYPEFACE = 48;
constexpr int GL_BOLDEST = 7;           // weights go from minus this to plus this
constexpr int GL_WEIGHT_OF_PEN = 9999;  // a stick font is drawn as wide as the pen

struct GLfontDef {
    int symbolSet = SYMSET_ROMAN8;
    bool proportional = false;
    float pitch = 9;       // characters per inch
    float height = 11.5f;  // points
    int style = 0;
    int weight = 0;
    int typeface = GL_STICK_TYPEFACE;
    int fontID = GL_NO_FONT_ID;
    float stickPitch = 9.05f;  // the pitch of a stick font, whose default differs
};

enum GLsizeMode : int { SIZE_RELATIVE = -1, SIZE_OF_FONT, SIZE_ABSOLUTE };
enum GLtextPath : int { DV_RIGHT, DV_DOWN, DV_LEFT, DV_UP };
enum GLcharFill : int { GL_NO_MODE = -1, CF_SOLID_EDGED, CF_EDGED, CF_FILLED, CF_FILLED_EDGED };

constexpr int GL_ETX = 3;
constexpr int GL_SELECTED_PEN = -1;

enum GLlabelMode : int { LM_ONE_BYTE, LM_TWO_BYTES, LM_ONE_BYTE_ACROSS, LM_TWO_BYTES_DOWN };

enum GLfontChoice : int { GL_STANDARD_FONT, GL_ALTERNATE_FONT };

struct GLlabelSettings {
    std::array<GLfontDef, 2> fonts;  // indexed by GLfontChoice
    GLfontChoice selectedFont = GL_STANDARD_FONT;
    bool bitmapFontsAllowed = false;

    int labelTerminator = GL_ETX;
    bool terminatorPrinted = false;
    bool transparentData = false;
    GLlabelMode labelMode = LM_ONE_BYTE;
    int labelRow = 0;  // the high byte of one-byte codes in a two-byte font

    PDIpoint labelDirection{1, 0};
    bool directionRelative = false;  // in percent of P2 - P1
    GLtextPath DVIndex = DV_RIGHT;
    bool lineFeedReversed = false;
    int labelOrigin = 1, labelOriginRow = 0;  // LO's units and tens
    PDIpoint extraSpace{1, 1};                // factors of the advance and of the line feed

    GLsizeMode charSizeMode = SIZE_OF_FONT;
    PDIpoint charSize{};  // centimetres, or percent of P2 - P1
    float slantTangent = 0;
    GLcharFill charFillMode = GL_NO_MODE;
    int charEdgePen = GL_SELECTED_PEN;  // 0 draws no edge

    bool SymbolMode = false;
    int symbolChar = 0;
    GLfontChoice symbolFont = GL_STANDARD_FONT;

    bool isVertical() const { return DVIndex == DV_DOWN || DVIndex == DV_UP; }
};

enum GLplottingMode : int { MODE_RELATIVE = -1, MODE_ABSOLUTE = 1 };

constexpr float GL_DEFAULT_WIDTH_MM = 0.35f, GL_DEFAULT_WIDTH_PERCENT = 0.1f;

// A macro call saves this record whole.
struct GLdata {
    // How the last entry was asked for. With 1 and 3 the pen starts at PCL 5's cursor, and with 2
    // and 3 user units are the dots of PCL 5's page.
    int GLarg = 0;

    GLframe frame;

    int rotation = 0;  // degrees
    PDIpoint P1{}, P2{1, 1};
    bool scalingOn = false;
    GLscaling scaling;
    PDImatrix scale, Saved_PCTM;
    PDImatrix Saved_UCTM, inverseUCTM;  // both in one: user units to device space, and back
    float flatness = 1;                 // a device pixel in user units

    // Lines are stroked under Saved_PCTM with its axes divided by `aspect`, so that pens are round.
    PDImatrix squarePCTM;
    PDIpoint aspect{1, 1};

    bool iwActive = false, iwUserUnits = false;
    std::array<PDIpoint, 2> iwWindow{};
    PDIpoint anchorCorner{};  // plotter units

    // In device space.
    PDIpoint currentPoint{};  // of the pen while PCL 5 runs
    PDIpoint carriageReturnPoint{};

    bool penState = false;    // down
    bool dotPending = false;  // the pen was lowered, and hasn't moved since
    GLplottingMode plottingMode = MODE_ABSOLUTE;

    int selectedPen = 1;
    float penWidth = GL_DEFAULT_WIDTH_MM;  // of pens that are new; the palette has the others'
    bool penWidthRelative = false;         // percent of the distance from P1 to P2, not millimetres
    GLlineAttributes lineAttributes;
    GLLineType currentLT;
    bool solidLine = true;  // `currentLT` waits for LT99
    std::array<GLlinePattern, LT_NUMLINETYPES> linePatterns{};

    bool transparencyMode = true;  // white doesn't paint
    GLpaint fill, screen;
    std::array<GLhatching, 2> hatchings;  // of FT_HATCH and FT_CROSS_HATCH

    GLlabelSettings label;

    bool startsAtCursor() const { return GLarg == 1 || GLarg == 3; }
    bool inPCLUnits() const { return GLarg == 2 || GLarg == 3; }
};

extern GLdata GL2data;
extern GLPCLLink *GLlink;

// Leaves HP-GL/2 and has the job aborted, rather than print a page that lacks something.
void GLoutOfMemory();

// Takes the result of the device interface for something that was painted.
void GLpainted(PDIresult result);

// For long loops: whether HP-GL/2 has been left, or must be because the job is cancelled.
bool GLmustStop();
