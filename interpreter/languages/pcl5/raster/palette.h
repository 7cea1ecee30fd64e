// palette.h: a PCL 5 palette: its colours, how raster data refers to them, and HP-GL/2's pen
// widths.
//
// The printer has black toner only, so every colour comes down to an amount of ink, 0 for white.
// Palettes are shared: change one only while its refCount is 1 (see palette_store.h).
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "interpreter/graphics/color/color_space.h"
#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/runtime/records/ref_ptr.h"

constexpr int MAXBITSPERINDEX = 8;
constexpr int PALETTE_MAX_ENTRIES = 1 << MAXBITSPERINDEX;

// Who made it: the simple colour command, the configuration of image data, or HP-GL/2.
enum PALkind : std::uint8_t { PAL_SIMPLE = 1, PAL_CONFIGURED, PAL_PENS };

// How raster data gives a pixel: as an index or as a colour, and each bit in a plane of its own or
// all side by side.
enum PALencoding : std::uint8_t {
    PAL_INDEXED_BY_PLANE = 1,
    PAL_INDEXED_BY_PIXEL,
    PAL_DIRECT_BY_PLANE,
    PAL_DIRECT_BY_PIXEL
};

using PALcolor = std::array<std::uint8_t, 3>;  // in the palette's SrcSpace
using PALcomponents = std::array<float, 3>;    // as a job gives them

struct PALENTRY {
    PALcolor color;
    bool converted;  // `ink` is valid
    std::uint8_t ink;
};

// The components that stand for 0 and for 255. They differ.
struct PALrange {
    float black = 0, white = 255;
};

// What a new palette takes over from the one that it replaces.
struct PALlastingSettings {
    std::uint8_t RendAlg = RM_BestHalftone;  // a PDIrenderMethod
    std::uint16_t UddID = PDI1_NO_ENTRY;     // the palette holds a use of this dither matrix
};

struct PALformat {
    PALkind Kind = PAL_SIMPLE;
    PALencoding PixelEncoding = PAL_INDEXED_BY_PLANE;
    std::uint8_t BitsPerIndex = 1;
    csColorSpace SrcSpace = PCL_RGB;  // or Dev_CMY, or PCL_sRGB
    std::array<PALrange, 3> BWRef{};

    bool DeviceDependent() const { return SrcSpace != PCL_sRGB; }
};

struct PALETTE : RefCountObject, PALformat {
    ~PALETTE();

    PALlastingSettings lasting;
    std::array<PALENTRY, PALETTE_MAX_ENTRIES> pTable;
    float DefaultPenWidth = 1;  // of new entries, in HP-GL/2's unit of widths
    bool ColorFetched = false;  // an entry has been used

    PDIowned<float[]> PenWidths;  // PALETTE_MAX_ENTRIES, or null
};

// Null after a report that memory is lacking. A new palette has the default colours of its format.
RefPtr<PALETTE> PALETTE_New(const PALformat &format);
RefPtr<PALETTE> PALETTE_Copy(const PALETTE &palette);

void PALETTE_CopySettings(const PALETTE &from, PALETTE &to);
void PALETTE_SetDither(PALETTE &palette, int ditherID);

constexpr int PALETTE_NumEntries(const PALformat &format)
{
    return 1 << format.BitsPerIndex;
}
constexpr bool PALETTE_IsFixed(const PALformat &format)
{
    return format.Kind == PAL_SIMPLE;
}
int PALETTE_NumPlanes(const PALformat &format);

// To the next power of two, from 2 to 256. New entries get default colours and pen widths.
void PALETTE_ResizeTables(PALETTE &palette, int entries);

// Both ends are included, and cut to the palette. With `penOrder`, an RGB palette of up to 8
// entries begins with white and black, as one of HP-GL/2 always does.
void PALETTE_SetDefaultColors(PALETTE &palette, int first, int last, bool penOrder);

// Indexes beyond the palette wrap around; those of pens skip the white pen 0.
int PALETTE_MapIndex(const PALformat &format, std::uint16_t index, bool isPen = false);

// Scales the components to 0 to 255, by the format's references.
PALcolor PALETTE_NormalizeColor(const PALformat &format, const PALcomponents &components);

// The ink of an entry.
std::uint8_t PALETTE_GetColor(PALETTE &palette, std::uint16_t index);
void PALETTE_InvalidateAll(PALETTE &palette);  // entries are converted again when they are used

// Converts three bytes a pixel into one.
void PALETTE_ConvertPixels(csColorSpace source, const std::uint8_t *colors,
                           std::span<std::uint8_t> ink);
std::uint8_t PALETTE_ConvertColor(csColorSpace source, const PALcolor &color);
