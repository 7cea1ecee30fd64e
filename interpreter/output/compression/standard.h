// standard.h: the compressors that every page gets, and what they share.
#pragma once

#include <cstddef>

#include "interpreter/output/compression/compressor.h"

// Null when memory is short.
CMPRCompressor *CMPRLZWCompressorCreate();
CMPRCompressor *CMPRAdaptiveCompressorCreate();
CMPRCompressor *CMPRCompressorCreateRealloc();  // only moves planes, to lower addresses

// Frees a compressor that bitfieldNew() made.
void CMPRCompressorDestroy(RefCountObject *compressor, const char *file, int line);

constexpr std::uint32_t CMPR_TRACE_RATIO = 0x2000;  // in the mask of DBGCOMPRESSION

// Prints " comp. ratio 4.2:1" and ends the line.
void CMPRprintRatio(const DLsurfaceData &plane, std::size_t compressedSize);

// A compressor has one work area. A nested call, from an allocation that reclaims memory, finds it
// in use and fails.
class area_claim {
public:
    explicit area_claim(bool &in_use) : flag(in_use ? nullptr : &in_use)
    {
        if (flag)
            *flag = true;
    }
    ~area_claim()
    {
        if (flag)
            *flag = false;
    }
    area_claim(const area_claim &) = delete;
    explicit operator bool() const { return flag != nullptr; }

private:
    bool *flag;  // the area's, or null when another call has the area
};
