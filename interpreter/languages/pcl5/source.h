// source.h: where PCL 5 and HP-GL/2 get their bytes: from the macro that plays, else from the
// input.
//
// While a macro is being defined, all bytes that are taken here are recorded too. A negative result
// is the node event that ended the input, or HP_END_OF_MACRO. Every further read gives the same.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/languages/input/input.h"

// The macro that plays has no more bytes. This ends the macro, not the job.
constexpr int HP_END_OF_MACRO = -1000;

// How a macro plays: see macros.h.
enum HPmacroMode : std::uint8_t { MACRO_EXECUTE, MACRO_CALL, MACRO_OVERLAY };

struct HPsourceState {
    int macroLevel;  // how many macros play, one inside the other
    bool macroDef;   // a macro is being defined: commands are recorded, not executed

    // The innermost macro that plays.
    HPmacroMode mode;
    byte_span body;
    std::size_t position;
};

extern HPsourceState HPsource;

int HPReadMacroByte();  // HPReadByte() while a macro plays or is being defined

inline int HPReadByte()
{
    return HPsource.macroLevel || HPsource.macroDef ? HPReadMacroByte() : pclInput();
}

// Pushes back the last byte that was read, at most PCL_MAX_UNGET in a row.
void HPUnreadByte();

// From 1 to `count` bytes, without a copy; they are valid until the next read. None at the end.
byte_span HPTakeBytes(std::size_t count);
