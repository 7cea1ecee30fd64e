// user_patterns.h: the fill patterns of PCL 5 and HP-GL/2, built-in and downloaded. The latter are
// UDFPs, user-defined fill patterns.
//
//     UDFPbitmap bitmap = PDIallocbitmap(size, UDFP_BITONAL, UDFP_FROM_PCL);
//     ... fill bitmap.bytes ...
//     int id = PDI1findDuplicateUDFP(bitmap.id);   // from now on, a fill code for PDIsetfill()
//     ...
//     PDI1deleteUDFP(id);
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/render/surface/result.h"

// Rows of one bit a pixel are padded to four bytes, with the leftmost pixel in bit 7 of the first.
enum UDFPkind : std::uint8_t {
    UDFP_BITONAL = 0,    // 1 bit: the current colour, or nothing
    UDFP_INDEXED1 = 1,   // 1 bit: palette entry 0 or 1
    UDFP_INDEXED8 = 8,   // 1 byte: a palette entry or a pen
    UDFP_TWO_PENS = 10,  // 1 byte: pen 0 or 1
};

// The language that defined a pattern. In HP-GL/2's the bytes are pens.
enum UDFPclass : std::uint8_t { UDFP_FROM_HPGL = 1, UDFP_FROM_PCL };

// The pixels of a new pattern, for the caller to fill. They stay where they are until the
// definition ends.
struct UDFPbitmap {
    int id;  // 0 when there is no room for the pattern
    int rowBytes;
    std::span<std::uint8_t> bytes;  // zeros at first
};

// A new pattern with one use.
UDFPbitmap PDIallocbitmap(PDIipoint size, UDFPkind kind, UDFPclass origin);

// Ends a definition. Returns its ID, or that of an equal older pattern, which takes over the use.
int PDI1findDuplicateUDFP(int ID);

UDFPkind PDI1getUDFPKind(int ID);
void PDI1setUDFPKind(int ID, UDFPkind kind);  // to another of the same depth

// Drops one use. The current fills turn black if they have the pattern.
void PDI1deleteUDFP(int ID);

enum UDFPdiscard {
    UDFP_DISCARD_UNUSED,   // patterns without a use
    UDFP_DISCARD_OBJECTS,  // and all display-list objects, which are built again when needed
    UDFP_DISCARD_ALL,      // and the patterns in use
};

// Frees patterns, and in the same way downloaded dither matrices. Returns the number of patterns.
// Does nothing while a PDItablesBusy exists.
int PDI1discardUDPatterns(UDFPdiscard mode);

// After each page: frees the display-list objects only.
void PDI1releasePagePatterns();

// From the first call to the second, unused patterns are also freed when memory runs short.
void PDI1registerUDReclaim();
void PDI1unregisterUDReclaim();

bool PDI1setupUDFPTables();  // false without memory
void PDI1freeUDFPTables();
void PDI1resetUDFPCounters();  // which PDI1freeUDFPTables() traces

// For GetFillPat(): give the drawing context a built-in pattern (see PDI1builtinPattern()), or one
// that PDI1isUDFPDefined().
DLresult PDI1installBuiltinPattern(int pattern);
DLresult PDI1installUDFP(int ID);
bool PDI1isUDFPDefined(int ID);
