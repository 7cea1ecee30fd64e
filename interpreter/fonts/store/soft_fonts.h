// soft_fonts.h: adds, copies and deletes the fonts and characters that a PCL 5 job brings.
//
// Downloaded data is copied, and the new font is temporary. With a numeric ID it replaces the font
// that was downloaded under that number; with NO_NUMERIC_ID it gets the lowest free ID, and the
// caller sets its FontID. Whole numbers that are returned are font IDs, or NO_FONT.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/store/font.h"

// A bitmap font without characters.
int PDIfadd(const PDIbitmapHeader &header, std::uint16_t numericID);

// A scalable font. `descriptor` (72 bytes or more) and `segments` are as they came, high bytes
// first. Only TrueType is accepted: header formats 15 and 16.
int PDIssfadd(byte_span descriptor, byte_span segments, std::uint16_t numericID);

// Loads a file of "/fonts/", as a font that isn't temporary. Its name becomes the font's
// originalStringID.
int PDI1SearchMassFont(std::string_view name);

// A temporary copy of the current font.
int PDIfclone();

// Adds or replaces a character of a downloaded bitmap font. `offset` leads from the reference point
// to the left column, and up to the top row; `deltaX` is the advance in quarter dots. Rows are
// whole words with the leftmost pixel in bit 31; missing ones are white. False when memory is
// lacking, or the font can't have this character.
bool PDIcadd(int fontID, int code, PDIipoint size, PDIipoint offset, int deltaX,
             std::span<const std::uint32_t> rows);

// The same for a scalable font. The data begins with its format byte.
bool PDIscadd(int fontID, int code, byte_span data);

void PDIcdelete(int fontID, int code);  // of either kind; only warns when there is none

// Resident and unknown fonts are ignored. When the current font goes, DEFAULT_FONT is selected.
void PDIfdelete(int fontID);
bool PDIfdelall();    // the downloaded fonts and the copies; true when there were any
void PDIfdeltemps();  // the temporary fonts
