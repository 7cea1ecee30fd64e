// graphics_state.h: the attributes of lines, and the rule by which edges become pixels.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/pixel_placement.h"

struct PDIstate;

struct PDIdashEntry {
    std::uint32_t cap;  // a PDIlineCap (stroke.h); solid lines take that of the first entry
    float length;       // in user space
};

// Whether dashes keep their length, or are squeezed so that each segment has whole patterns.
enum PDIdashMode : std::int32_t { PDI_DASH_FIXED, PDI_DASH_ADAPTIVE };

struct PDIdash {
    float phase;         // into the pattern: 0 up to its length
    float length;        // of all entries; twice that when their count is odd
    std::int32_t count;  // 0 for a solid line, or in PDI_DASH_ADAPTIVE for dots alone
    std::int32_t capacity;
    PDIdashMode mode;
    PDIdashEntry *entries;
};

// The languages write width, limit and join directly.
struct PDIlineAttributes {
    float width;  // in user space
    float miterLimit;
    float flatness;  // how far a flattened curve may stray, in device pixels
    PDIdash dash;
    std::int32_t join;  // a PDIlineJoin (stroke.h)
    PDIpixelPlacement pixelPlacement;
};

// Between PDIgstateBegin() and PDIgstateTerminate(). gsInit() is false without memory.
bool gsInit(PDIstate *state);
void gsRelease(PDIstate *state);

// A solid line of width 1, the device's matrix, an empty path and the whole page as clip.
void gsReset(PDIstate *state);

// Without entries the line is solid, or in PDI_DASH_ADAPTIVE a dot at each vertex. False, with the
// old pattern kept, when memory is lacking.
bool gsSetDashPattern(PDIstate *state, float phase, std::span<const PDIdashEntry> entries,
                      PDIdashMode mode = PDI_DASH_FIXED);
const PDIdash &gsGetDash(const PDIstate *state);

void gsSetLineCap(PDIstate *state, std::uint32_t cap);  // of solid lines and of every dash

void gsSetPixelPlacement(PDIstate *state, PDIpixelPlacement type);
PDIpixelPlacement gsGetPixelPlacement(const PDIstate *state);
