// scaler_kit.h: FreeType, with the interpreter's memory. For this folder only.
//
// Glyphs are loaded unscaled, so no hints run. Of a soft font FreeType sees nothing but the data of
// its glyphs, which it gets through one face that all of them share.
#pragma once

#include <freetype/freetype.h>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/scaler/font_index.h"

// A glyph in its font's units. It may be changed, and is valid until the next one is loaded.
struct FRSshape {
    FT_Outline *outline;
    int unitsPerEm;
    int advance;
};

// While one exists, FRSreleasefont() does nothing: an allocation may run the reclaimers.
class FRSkit {
public:
    FRSkit();
    FRSkit(const FRSkit &) = delete;
    ~FRSkit();

    FRSresult load(FRSfaceID face, std::uint32_t code, FRSshape &shape);
    FRSresult load(const scl_font_idx &font, const scl_glyph &glyph, FRSshape &shape);

    // Into a white bitmap, whose lower left corner is the outline's origin.
    FRSresult render(FT_Outline &outline, DLCharacter &bitmap);
};

// FRS_LIMCHEK when FreeType lacked memory, FRS_NOCHAR for its other errors.
FRSresult FRSerrcode(FT_Error error);
