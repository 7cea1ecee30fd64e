// resident_search.h: finds a character in a resident font, or in its fallback fonts.
#pragma once

#include "interpreter/fonts/scaler/scaler_kit.h"

// A shape, and how it lies in the design units of the font that was asked.
struct FRSplacedShape {
    FRSshape shape;
    PDIdmatrix toDesign;
    double advance;
    int em;
    double descent;  // how far the em square reaches below the baseline, as a part of it
};

// The descent of resident fonts, and of soft fonts that don't give theirs.
constexpr double FRS_USUAL_DESCENT = 0.172;

// `em` is that of the font which was asked. FRS_NOCHAR when no font on the way has the character.
FRSresult FRSsearchResident(FRSkit &kit, const FRSresidentFont &font, std::uint16_t unicode, int em,
                            FRSplacedShape &found);
