// soft_font.h: TrueType fonts that were downloaded or lie on mass storage, as the scaler keeps
// them.
//
// Downloaded data is copied. Whoever gets a handle gives it back with FRSdeldlfont(). The name in a
// font's information lives as long as the font.
#pragma once

#include "interpreter/fonts/scaler/scaler.h"

constexpr int FRS_FORMAT_OFFSET = 2, FRS_NAME_OFFSET = 48;  // in a PCL descriptor

// A PCL font of header format 15 or 16: its descriptor and its segments, as they came. FRS_BADFONT
// for another format, and for a damaged or incomplete font.
FRSresult FRSsetdlfont(byte_span descriptor, byte_span segments, FRSfonthandle &handle,
                       FRSfontinfo &info);

// Each segment begins with its ID, which is two letters, or FRS_NULL_SEGMENT in the last one.
constexpr std::uint16_t FRSsegmentID(const char (&letters)[3])
{
    return letters[0] << 8 | letters[1];
}
constexpr std::uint16_t FRS_NULL_SEGMENT = 0xffff;

enum class FRSsegmentResult {
    ok = 0,
    unknownSegment = 2,
    missingSegment = 3,  // or the data ends before the null segment
    badGalley = 4,
    badGlobalData = 5,
    badVerticalTx = 6,
    badNullSegment = 7,
    noMemory = 8,
    badVerticalExclude = 9,
};

// A PCL XL font, from the segments behind its header. `characters` is the number in the header.
FRSsegmentResult FRSsetdlxlfont(byte_span segments, int characters, FRSfonthandle &handle);

// A font file of type 0x012C or 0x0131. It is read in place. Its em is FRS_EM, and its codes are
// those of its symbol set, or Unicode when that is 0.
FRSresult FRSaddMassStorageFont(std::string_view name, byte_span file, FRSfonthandle &handle,
                                FRSfontinfo &info);

// A font of its own with the same characters. A resident font's handle is just copied.
FRSresult FRScopydlfont(FRSfonthandle original, FRSfonthandle &copy);

// Ignores resident fonts and empty handles.
void FRSdeldlfont(FRSfonthandle handle);

// The code of a glyph that is only a part of others.
constexpr std::uint16_t FRS_UNENCODED = 0xffff;

struct FRSinsertion {
    FRSresult result;

    // Other codes may look different now: they can have the glyph as a part, as their galley
    // character or as their vertical form. A code that gave FRS_NOCHAR may succeed in any case.
    bool affectsOthers = false;
};

// Adds or replaces a character of a downloaded font. The descriptor begins with its format byte.
// FRS_NOCHAR when it is damaged, FRS_ILLEGALCODE when the font has all the characters that its
// header allows, FRS_LIMCHEK without memory.
FRSinsertion PDIsclinsert(FRSfonthandle font, std::uint16_t code, byte_span descriptor);

// Other codes may look different afterwards.
bool PDIscldelete(FRSfonthandle font, std::uint16_t code);  // false when there is none

// Whether the font itself has the character. One that it lacks is drawn as its galley character,
// if it has such.
bool PDIsclhas(FRSfonthandle font, std::uint16_t code);
int PDIsclcount(FRSfonthandle font);  // of the downloaded characters that have a code

void PDIsclDumpIndex(FRSfonthandle font);  // prints its characters
