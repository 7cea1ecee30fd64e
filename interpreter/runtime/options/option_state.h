// option_state.h: what the sources of the option manager share.
#pragma once

#include <cstdint>

struct OMoption;

// Bits of the trace mask of DBGOPTIONS.
constexpr std::uint32_t OM_TRACE_GROUPS = 0x1;    // start, end and copies of whole groups
constexpr std::uint32_t OM_TRACE_GETTERS = 0x2;   // current and default values that are read
constexpr std::uint32_t OM_TRACE_SETTERS = 0x4;   // all but OMSetCurrentEnum()
constexpr std::uint32_t OM_TRACE_COPIES = 0x8;    // OMf2d(), and OMSetCurrentEnum()
constexpr std::uint32_t OM_TRACE_RECORDS = 0x10;  // searches for an option's record
constexpr std::uint32_t OM_TRACE_WALKS = 0x20;    // each option that OMDoForAll() visits

struct OMstate {
    bool traceReady = false;       // getters and setters trace once the values are complete
    bool defaultsUnlocked = true;  // false while a PJL password locks them
    int language = 0;              // of option and value names
};
extern OMstate OMmanager;

// The first range that holds a value, or a stored index; the number of ranges when none does.
int OMrowOfValue(const OMoption &record, int value);
int OMrowOfIndex(const OMoption &record, int index);

// Whether a value can be reached from `low` in whole steps. With a step of 0 only `low` can.
bool OMisOnStep(int value, int low, int step);

// The name in a language, or in the first when that one has none.
const char *OMnameIn(const char *const (&names)[4], int language);
