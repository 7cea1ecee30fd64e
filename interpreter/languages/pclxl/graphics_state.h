// graphics_state.h: all that PushGS saves and PopGS brings back, apart from the path and the clip.
//
// The state is a value. Its copies share palettes, patterns and dither matrices by reference count.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>

#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/graphics/color/color_space.h"
#include "interpreter/graphics/device/matrix.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/raster_patterns.h"
#include "interpreter/languages/pclxl/attribute_ids.h"
#include "interpreter/render/blit/rop.h"
#include "interpreter/runtime/records/ref_ptr.h"

constexpr std::uint8_t XLgrayOf(int red, int green, int blue)
{
    return (csLuminance256(red, green, blue) + 128) >> 8;
}

// Immutable. The bytes follow the record: one for each entry in the gray colour space, else
// three.
struct XLpalette : RefCountObject {
    std::uint16_t length;

    byte_span bytes() const { return {reinterpret_cast<const std::uint8_t *>(this + 1), length}; }
};

// A counted reference to an entry in a table of the device interface.
template <class Entry>
class XLuse {
public:
    XLuse() = default;
    explicit XLuse(const Entry &held) : entry(held) {}  // takes over the caller's reference
    XLuse(const XLuse &other) : entry(other.entry) { entry.hold(); }
    ~XLuse() { entry.release(); }
    XLuse &operator=(XLuse other)
    {
        std::swap(entry, other.entry);
        return *this;
    }

    const Entry *operator->() const { return &entry; }
    const Entry &operator*() const { return entry; }

    // Hands the reference to the caller.
    Entry take() { return std::exchange(entry, {}); }

private:
    Entry entry;
};

struct XLpatternHandle {
    int id = 0;  // a fill code, or 0 for none

    void hold() const { PDIXLholdRasterPattern(id); }
    void release() const { PDIXLreleaseRasterPatternUse(id); }
};

struct XLHalftone : PDIXLhalftone {
    XLHalftone(std::uint8_t method = RM_PCLGrayHalftone, std::uint16_t index = PDI1_NO_ENTRY,
               PDIipoint anchor = {})
        : PDIXLhalftone{method, index, anchor}
    {
    }

    void hold() const { PDIXLholdDither(method, index); }
    void release() const { PDIXLreleaseDither(method, index); }
};

// What the brush or the pen paints with.
struct XLBrushSource {
    enum Kind : std::uint8_t { NONE, GRAY, PATTERN };

    Kind kind = GRAY;
    std::uint8_t gray = 0;                             // 0 is black
    std::optional<std::array<std::uint8_t, 3>> color;  // the RGB colour as given, for traces

    XLuse<XLpatternHandle> pattern;
    PDImatrix patternMatrix;
    PDIipoint patternOrigin{};  // in device space
    RefPtr<XLpalette> palette;  // of an indexed pattern, as it was when that was selected
    bool paletteIsGray = false;
};

constexpr int XL_MAX_DASHES = 20;

struct XLlineStyle {
    std::uint16_t width = 1;
    std::uint16_t miterLimit = 10;
    std::uint8_t cap = 0, join = 0;  // a PDIlineCap and a PDIlineJoin (stroke.h)
    std::uint8_t dashCount = 0;
    float dashOffset = 0;
    std::array<float, XL_MAX_DASHES> dashes{};
};

struct XLGraphicsState {
    XLBrushSource brush, pen;
    XLuse<XLHalftone> halftone;
    std::uint8_t colorSpace = eRGB;  // all but the gray one count as RGB
    RefPtr<XLpalette> palette;
    std::uint8_t rop = PDI_DEFAULT_ROP;
    bool sourceTransparent = false, paintTransparent = false;

    NFfillRule fillMode = NF_NON_ZERO, clipMode = NF_NON_ZERO;
    XLlineStyle line;
    XLFontRecord font;
    int pageRotation = 0;  // degrees, the sum of all SetPageRotation: -359 to 359
};

extern XLGraphicsState XLgs;

// Sets the defaults of a page, on the device too: its matrix, an empty path, and no clip.
void XLresetGraphicsState();

// Passes line style, raster operation, transparency and halftones to the device.
void XLapplyGraphicsState();

// Frees the saved states, and releases the references of the current one.
void XLreleaseGraphicsStates();

// PushGS and PopGS. The first is false after an error.
bool XLpushGraphicsState();
void XLpopGraphicsState();
int XLsavedGraphicsStates();

// After RemoveFont: the saved states that had this font have none.
void XLforgetFont(int fontID);

inline bool XLisGrayColorSpace()
{
    return XLgs.colorSpace == eGray;
}

// The gray of an entry of the current palette, 0 for black; none beyond its end.
std::optional<std::uint8_t> XLgetCurrPalColor(int index);

// Whether the current palette has an entry for every index of so many bits.
bool XLpaletteCovers(int depth);

// Make the source the fill of the device, with the current halftone. False after an error.
bool XLenableBrush();
bool XLenablePen();

// Forgets which palette the patterns of the device were last coloured with.
void XLforgetPatternColors();

// The device's own halftone, turned with the page.
XLuse<XLHalftone> XLdeviceHalftone(PDIipoint anchor);

constexpr bool XLropIgnoresPattern(std::uint8_t rop)
{
    return !ropUsesPattern(rop);
}

// Reports IllegalPageRotation unless the page is turned by a multiple of 90 degrees. True to go on.
bool XLcheckPageRotation();

// The nearest corner of a pixel to a point of user space.
PDIipoint XLtoDevicePixel(PDIipoint point);
