// context.h: what the device interface draws into.
//
// A page, a band's list of entries, a band renderer and the helpers for hatching and hit tests all
// have these operations, and a caller needn't know which one it has. Coordinates are device
// pixels of the whole page, with y downwards; all ends are inclusive, and what lies off the page is
// cut off. An operation that takes a RefPtr takes over that reference, whatever its result.
//
// What is drawn combines the destination D, the fill P and the source S by the raster operation.
// Shapes have a black source; glyphs and patches bring their own. With a transparent source only
// the set bits of a glyph or of a patch's mask are drawn. With a transparent pattern, a black
// source is drawn only where the pattern's mask is set. A plain white fill then draws nothing but
// the white around an opaque glyph.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "interpreter/render/display_list/clip.h"
#include "interpreter/render/display_list/sources.h"
#include "interpreter/render/display_list/trapezon.h"

struct DLpatternDesc;
struct DLScreen;

// One byte a component. In an ink format 0 is white and 255 is full ink.
using DLcolor = std::array<std::uint8_t, 4>;

// The colour at (x, y) is color + stepX * (x - originX) + stepY * (y - originY), rounded and held
// within 0 to 255. The steps, one a component, have 16 fraction bits.
struct DLgradient {
    std::int16_t originX;
    std::int16_t originY;
    std::array<std::int32_t, 4> stepX;
    std::array<std::int32_t, 4> stepY;
    DLcolor color;
};

enum DLtransparency : std::uint8_t {
    SourceTransparentPatternTransparent,
    SourceOpaquePatternTransparent,
    SourceTransparentPatternOpaque,
    SourceOpaquePatternOpaque,
    TransparentMask  // like the first, but a plain white fill is drawn
};

// Bits of a DLtransparency.
constexpr std::uint8_t DL_OPAQUE_SOURCE = 1;
constexpr std::uint8_t DL_OPAQUE_PATTERN = 2;

using DLneutralAxis = std::array<std::uint8_t, 3>;  // for colour devices
using DLscreens = std::span<const RefPtr<DLScreen>>;

constexpr int DL_MAX_SCREENS = 4;
constexpr std::uint8_t DL_DEFAULT_ROP = 184;  // the fill where the source is black

enum DLcontextKind : std::uint8_t {
    DLKIND_PAGE = 0,
    DLKIND_BUILD = 2,
    DLKIND_NULL = 3,
    DLKIND_INSIDENESS = 6,
    DLKIND_HATCH = 7,
    DLKIND_RENDER_K1 = 14,
    DLKIND_RENDER_K2 = 15,
    DLKIND_RENDER_K8 = 17
};

// A context's `status` when more drawing would change nothing.
constexpr std::uint32_t DLSTATUS_ENOUGH = 8;

// Codes of DLQueryValue(), with the type that the value pointer points to.
enum DLquery {
    DLQUERY_TURNS_PATCHES = 1,         // std::int32_t: 1 when it can turn patches
    DLQUERY_SCALES_PATCHES = 3,        // std::int32_t: 1 when it can scale grey patches
    DLQUERY_COLORSPACE = 7,            // DLContextColorSpaces
    DLQUERY_DEVICE_COLORS = 8,         // csState
    DLQUERY_PATCH_COLORFORMAT = 9,     // DLcolorFormat: in, that of the patch; out, the one wanted
    DLQUERY_PATTERN_COLORFORMAT = 10,  // the same for a pattern
    DLQUERY_BAND_BYTES = 13,           // std::int32_t, as the next two
    DLQUERY_ALPHA_BYTES = 14,
    DLQUERY_BLEND_BYTES = 15,
    DLQUERY_BAND_HEIGHT = 16,     // std::int16_t
    DLQUERY_PAGE_RECTANGLE = 17,  // four std::int16_t: left, top, width, height
    DLQUERY_IS_NEUTRAL = 20,      // std::int32_t: only greys were painted
    DLQUERY_IS_BLACK_ONLY = 21,   // std::int32_t: the planes C, M and Y are empty
    DLQUERY_BAND_ALLOCATOR = 23,  // DLallocator *
    DLQUERY_FILL_IS_BLACK = 26    // std::int32_t
};

// Codes of QueryUsage().
enum DLusage {
    DLUSAGE_LIST_BYTES = 1,
    DLUSAGE_UNCOMPRESSED_PATCH_BYTES = 2,
    DLUSAGE_COMPRESSED_PATCH_BYTES = 4,
    DLUSAGE_ALL_BYTES = 7,
    DLUSAGE_PATCH_COUNT = 8,
    DLUSAGE_SHARED_BYTES = 16,  // its part of glyphs and patterns that others hold too
    DLUSAGE_BAND_HEIGHT = 32,   // rounded up to a multiple of 32
    DLUSAGE_COLOR_FORMAT = 64
};

// Actions of Reclaim().
constexpr std::uint32_t DLRECLAIM_COMPRESS_PATCH = 0x01;
constexpr std::uint32_t DLRECLAIM_COMPRESS_BAND = 0x02;
constexpr std::uint32_t DLRECLAIM_MONSTERIZE_AND_COMPRESS = 0x04;  // render bands in advance
constexpr std::uint32_t DLRECLAIM_COMPRESS_TILE = 0x08;
constexpr std::uint32_t DLRECLAIM_MONSTERIZE_AND_COMPRESS_LOSSY = 0x10;  // 0x04, lossy if possible
constexpr std::uint32_t DLRECLAIM_MEM_CRUNCH = 0x20;  // move blocks to lower addresses
constexpr std::uint32_t DLRECLAIM_MONSTERIZE_AND_COMPRESS_AGGRESSIVE = 0x80;  // as 0x04
constexpr int DLRECLAIM_TILE_AMOUNT_SHIFT = 16;  // a DLtileAmount lies there

// Unless a kind overrides it, an operation keeps the state below and draws nothing.
class DLcontext : public RefCountObject {
public:
    DLcontext(DLcontextKind kind, DLcolorFormat colorFormat, PMspace *space)
        : RefCountObject{}, kind(kind), colorFormat(colorFormat), space(space)
    {
    }
    DLcontext(const DLcontext &) = delete;
    virtual ~DLcontext() = default;

    virtual DLresult Stop();  // the page is complete

    virtual DLresult SetFillColor(DLcolor color);
    virtual DLresult SetFillGradient(const DLgradient &gradient);
    virtual DLresult SetFillPattern(RefPtr<DLpatternDesc> pattern);
    virtual DLresult SetFillPatternOrigin(int x, int y);  // also of the pattern that is set
    virtual DLresult SetFillPatternColor(DLcolor color);  // keeps the pattern's mask

    // One screen a component, or none. The context adds its own references.
    virtual DLresult SetScreen(DLscreens screens);

    // After a result other than DL_SUCCESS and DL_COMPLEX_BUILDCONTEXT nothing is pushed. A page
    // answers DL_NO_CLIP when nothing would be visible.
    virtual DLresult ClipPush(RefPtr<DLclip> clip);
    virtual DLresult ClipPop();

    // In the code 1 is white, as in the page languages.
    virtual DLresult SetRop(std::uint8_t rop);
    virtual DLresult SetTransparency(DLtransparency transparency);

    virtual DLresult DrawCharacter(RefPtr<DLchar> glyph, int x, int y);  // its top left pixel
    virtual DLresult DrawRectangle(int x1, int y1, int x2, int y2);
    virtual DLresult DrawTrapezon(const DLtrapezon &trapezon);  // the step bits are copied
    virtual DLresult DrawXLine(int y, int x1, int x2);
    virtual DLresult DrawPatch(RefPtr<DLpatchSource> patch);

    // Two bytes that are recorded and replayed. Nothing that is drawn here depends on them.
    virtual DLresult SetStatePair(std::uint8_t first, std::uint8_t second);

    // DL_SUCCESS when memory was freed, else DL_COMPRESSFAIL.
    virtual DLresult Reclaim(std::uint32_t actions);

    virtual DLresult Erase();  // fills everything with the current fill

    // Puts the pixels into the planes of `surface`.
    virtual DLresult DLRender(DLsurface *surface);

    // A sum over the pixels: a band renderer's are those of `surface`, or its own when that is
    // null. A page stops first, and sums up its own. With other contexts the interpreter stops.
    virtual std::uint32_t Checksum(const DLsurface *surface);

    // Writes the answer to a DLquery. A code that the context doesn't know leaves the value as it
    // is, and gives DL_UNSUPPORTED or DL_INVALIDPARAM.
    virtual DLresult DLQueryValue(int code, void *valuePtr);
    virtual std::uint32_t QueryUsage(int code);  // a DLusage; 0 for an unknown one

    // For devices that halftone by themselves or print colours. Nothing that is drawn here depends
    // on them.
    virtual DLresult SetObjectHalftone(int text, int vector, int raster);
    virtual DLresult SetNeutralAxis(DLneutralAxis axis);

    const DLcontextKind kind;
    const DLcolorFormat colorFormat;
    PMspace *const space;

    // For callers to read. The operations above set them.
    std::uint32_t status = 0;
    std::uint8_t rop = DL_DEFAULT_ROP;
    DLtransparency transparency = SourceTransparentPatternTransparent;
    DLneutralAxis neutralAxis{};
    RefPtr<DLclip> clip;  // the innermost
};

// Accepts everything and draws nothing. Null when memory is short.
RefPtr<DLcontext> DLNullContextCreate(DLcolorFormat colorFormat, PMspace *space);
