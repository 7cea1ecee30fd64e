// built_in_format.h: type and flags of the built-in bitmap font, for its reader and for the program
// that makes it.
#pragma once

constexpr int BUILT_IN_FONT_TYPE = 3;

enum built_in_font_flag {
    BUILT_IN_PROPORTIONAL = 0x1,
    BUILT_IN_DERIVABLE = 0x8,
    BUILT_IN_INTERNAL_SET = 0x40,  // its characters are those of PDIinternalSet
};
