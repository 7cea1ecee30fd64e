// Colour spaces and palettes, and the sources that brush and pen paint with.
#include <algorithm>
#include <cmath>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/state_operators.h"
#include "interpreter/languages/pclxl/trace.h"

namespace {

using enum XLattr;

constexpr int highest_color_space = 6;  // sRGB, which counts as RGB

// The indexed pattern that was last painted with. The device caches its colours, which are stale
// when the palette differs.
XLBrushSource colored;

// Puts the header and the entries into one block, with the bytes right behind the struct, so that
// release() frees both at once. The count starts at 1, and RefAdopt() takes over that reference.
// Returns null after reporting InsufficientMemory.
RefPtr<XLpalette> make_palette(byte_span bytes)
{
    void *memory = PDI1alloc(sizeof(XLpalette) + bytes.size());
    if (!memory) {
        XLreportError(XLerror::InsufficientMemory);
        return nullptr;
    }
    auto release = [](RefCountObject *palette, const char *file, int line) {
        PDI1free(palette, file, line);
    };
    auto *palette = new (memory) XLpalette{{1, release}, static_cast<std::uint16_t>(bytes.size())};
    std::ranges::copy(bytes, reinterpret_cast<std::uint8_t *>(palette + 1));
    return RefAdopt(palette);
}

// A missing palette reads as one without entries, so the callers need no test for null.
byte_span bytes_of(const RefPtr<XLpalette> &palette)
{
    return palette ? palette->bytes() : byte_span{};
}

std::optional<std::uint8_t> entry_of(byte_span palette, bool is_gray, std::size_t index,
                                     const char *caller)
{
    // A gray entry takes one byte and an RGB entry three. In an RGB palette of 6 bytes, index 1
    // has offset 3 and ends at 6, which fits. Index 2 would end at 9, so the result is empty.
    std::size_t offset = is_gray ? index : 3 * index;
    if (offset + (is_gray ? 1 : 3) > palette.size()) {
        DBGwarn(DBGPCLXL, "%s(): index%s=%zu to GS palette of %zu length is out of range.\n",
                caller, is_gray ? "" : "*3", offset, palette.size());
        return std::nullopt;
    }
    const std::uint8_t *entry = &palette[offset];
    return is_gray ? entry[0] : XLgrayOf(entry[0], entry[1], entry[2]);
}

void take_palette()
{
    XLrequireEightBits(PaletteDepth);
    byte_span bytes = XLgetAttrUbyteArray(PaletteData);
    // Equal bytes keep the present palette object. enable_pattern() compares palettes by pointer,
    // so a new object with the same contents would make it mark the pattern dirty for nothing.
    if (XLcheck(XLisGrayColorSpace() || bytes.size() % 3 == 0, XLerror::IllegalArraySize) &&
        !std::ranges::equal(bytes, bytes_of(XLgs.palette)))
        XLgs.palette = bytes.empty() ? nullptr : make_palette(bytes);
}

XLBrushSource get_color_source(XLattr id)
{
    std::array<std::uint8_t, 3> color = XLgetAttrRGB(id);
    // The gray level is what enable() paints with; the color is kept for trace_color().
    return {.gray = XLgrayOf(color[0], color[1], color[2]), .color = color};
}

XLBrushSource get_plain_source()
{
    // GrayLevel and RGBColor each imply a space, which has to agree with the current one.
    // PrimaryArray is instead read by the current space: one level for gray, three for RGB.
    if (XLcountAttrs({GrayLevel, RGBColor}) != 0) {
        bool is_gray = XLhasAttr(GrayLevel);
        XLBrushSource source =
            is_gray ? XLBrushSource{.gray = XLgetAttrGray(GrayLevel)} : get_color_source(RGBColor);
        XLcheck(is_gray == XLisGrayColorSpace(), XLerror::ColorSpaceMismatch);
        return source;
    }
    XLrequireEightBits(PrimaryDepth);
    if (!XLisGrayColorSpace())
        return get_color_source(PrimaryArray);
    byte_reader levels(XLgetAttrUbyteArray(PrimaryArray));
    XLBrushSource source{.gray = levels.u8()};
    // An empty array makes the read fail. Bytes after the first are ignored.
    XLcheck(!levels.failed(), XLerror::IllegalArraySize);
    return source;
}

XLBrushSource get_pattern_source()
{
    const XLrasterPattern *pattern = XLfindRastPat(XLgetAttrSint16(PatternSelectID));
    if (!XLcheck(pattern, XLerror::RasterPatternUndefined) || !XLcheckPageRotation())
        return {};
    // The source keeps the handle rather than the id, so a later definition under the same id
    // leaves this selection as it is.
    XLBrushSource source{.kind = XLBrushSource::PATTERN, .pattern = pattern->handle};

    PDIrastPatFormat format = PDIXLgetRasterPattern(source.pattern->id);
    // An indexed pattern takes the palette and the kind of its entries along, since SetColorSpace
    // may change both before anything is painted. For a direct one source.palette stays null,
    // which enable_pattern() tests.
    if (format.indexed && XLcheck(XLpaletteCovers(format.depth), XLerror::ImagePaletteMismatch)) {
        source.palette = XLgs.palette;
        source.paletteIsGray = XLisGrayColorSpace();
    }
    PDIipoint size = XLhasAttr(NewDestinationSize) ? XLgetAttrUint16XY(NewDestinationSize)
                                                   : pattern->destinationSize;
    XLcheck(size.x > 0 && size.y > 0, XLerror::IllegalAttributeValue);
    source.patternMatrix = PDIXLsetPatternScale(source.pattern->id, size);

    PDIipoint origin = XLhasAttr(PatternOrigin) ? XLgetAttrSint16XY(PatternOrigin) : PDIipoint{};
    // Transformed at selection, so a later change of the coordinate system doesn't move the
    // origin.
    source.patternOrigin = XLtoDevicePixel(origin);
    return source;
}

XLBrushSource get_source(XLattr null_source)
{
    bool is_pattern = XLhasAttr(PatternSelectID);
    XLcheck(XLcountAttrs({null_source, GrayLevel, RGBColor, PatternSelectID}) <= 1,
            XLerror::IllegalAttributeCombination);
    if (is_pattern)
        return get_pattern_source();

    XLBrushSource source =
        XLhasAttr(null_source) ? XLBrushSource{.kind = XLBrushSource::NONE} : get_plain_source();
    // These two go only with PatternSelectID, and that case has returned above.
    XLcheck(XLcountAttrs({PatternOrigin, NewDestinationSize}) == 0,
            XLerror::IllegalAttributeCombination);
    return source;
}

void enable_pattern(const XLBrushSource &source)
{
    bool is_colored = source.pattern->id == colored.pattern->id &&
                      source.palette == colored.palette &&
                      source.paletteIsGray == colored.paletteIsGray;
    if (source.palette && !is_colored) {
        PDIXLmarkRasterPatternDirty(source.pattern->id);
        colored = source;
    }
    PDIXLsetPatternMatrix(source.patternMatrix);
    PDIanchorcorner(source.patternOrigin);
    PDIsetfill(source.pattern->id);
}

void trace_color(const XLBrushSource &source, const char *caller)
{
    if (!source.color)
        return;
    auto [red, green, blue] = *source.color;
    DBGprint(DBGPCLXL, XL_TRACE_STATE, "%s(): source colors:          %3d, %3d, %3d.\n", caller,
             red, green, blue);
    DBGprint(DBGPCLXL, XL_TRACE_STATE, "%s(): graylevel:              %3d.\n", caller, source.gray);
}

// Where a null source paints at all, the raster operation ignores it: it counts as black.
bool enable(const XLBrushSource &source, bool is_brush)
{
    trace_color(source, is_brush ? "XLenableBrush" : "doPaintPath");
    PDIXLselectBrushPalette(is_brush);
    // On failure no fill has been set, so the caller mustn't paint when this returns false.
    if (!XLcheck(PDIXLsetHalftone(*XLgs.halftone) == DL_SUCCESS, XLerror::InsufficientMemory))
        return false;
    if (source.kind == XLBrushSource::PATTERN) {
        enable_pattern(source);
    } else if (source.gray == 0 || source.gray == 255) {
        // The two extremes are solid fills; levels 1 to 254 go through the halftone.
        PDIsetfill(source.gray == 0 ? FILLblack : FILLwhite);
    } else {
        PDIXLsetGrayLevel(source.gray);
        PDIsetfill(FILLxlGray);
    }
    return true;
}

}  // namespace

// Looks in the palette of the graphics state, unlike XLgetPatternInk(), which uses the one that
// brush or pen took along.
std::optional<std::uint8_t> XLgetCurrPalColor(int index)
{
    return entry_of(bytes_of(XLgs.palette), XLisGrayColorSpace(), index, "XLgetCurrPalColor");
}

bool XLpaletteCovers(int depth)
{
    // Pixels of depth 4 can name 16 entries, which take 16 bytes in gray and 48 in RGB. A longer
    // palette passes too.
    return bytes_of(XLgs.palette).size() >= (XLisGrayColorSpace() ? 1u : 3u) << depth;
}

std::optional<std::uint8_t> XLgetPatternInk(int index, bool brush)
{
    const XLBrushSource &source = brush ? XLgs.brush : XLgs.pen;
    std::optional<std::uint8_t> gray =
        entry_of(bytes_of(source.palette), source.paletteIsGray, index,
                 brush ? "XLgetBrushPalColor" : "XLgetPenPalColor");
    // Ink runs against gray: level 255, which is white, gives 0, and level 0 gives 255.
    return gray ? std::optional<std::uint8_t>{255 - *gray} : std::nullopt;
}

void XLpatternFailed()
{
    XLreportError(XLerror::InsufficientMemory);
}

bool XLenableBrush()
{
    return enable(XLgs.brush, true);
}

bool XLenablePen()
{
    return enable(XLgs.pen, false);
}

void XLforgetPatternColors()
{
    // Assigning an empty source also gives up the reference to the palette.
    colored = {};
}

PDIipoint XLtoDevicePixel(PDIipoint point)
{
    PDIpoint device = ctmTransformPoint(pPDIstate, PDItoReal(point));
    // Goes to the nearest pixel, with halves away from zero: 2.5 becomes 3 and -2.5 becomes -3.
    return {PDItoInt(std::round(device.x)), PDItoInt(std::round(device.y))};
}

void doSetColorSpace()
{
    // Colorimetric spaces aren't supported, whatever comes with them.
    XLcheck(!XLhasAttr(ColorimetricColorSpace), XLerror::MissingAttribute);
    if (!XLhasAttr(ColorSpace))
        return;
    // Set first, because take_palette() asks XLisGrayColorSpace() how long an entry is.
    XLgs.colorSpace = XLgetAttrUbyte(ColorSpace, highest_color_space);
    if (XLcountAttrs({PaletteDepth, PaletteData}) != 0)
        take_palette();
}

void doSetBrushSource()
{
    XLgs.brush = get_source(NullBrush);
}

void doSetPenSource()
{
    XLgs.pen = get_source(NullPen);
}
