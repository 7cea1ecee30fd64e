// macro_store.h: the macros that jobs have defined or loaded from mass storage.
//
// Nothing may be deleted or defined while a macro plays.
#pragma once

#include <cstdint>
#include <string_view>

#include "interpreter/languages/pcl5/pool_array.h"
#include "interpreter/languages/pcl5/state.h"

struct HPmacro {
    HPmacro *next;
    FontIDType idType;  // this and the next three are as in HPidentity
    std::uint16_t number;
    PDIowned<char[]> stringID, name;
    bool permanent;

    HPpoolArray<std::uint8_t> recorded;
    byte_span file;  // of a macro from mass storage, which is read in place

    bool isLoaded() const { return !file.empty(); }
    byte_span body() const { return isLoaded() ? file : recorded.items(); }
};

const HPmacro *HPMacroList();  // defined ones, the newest first, then loaded ones
// Null when there is none. `withAlias`: a macro that has a name is also found by its other ID.
const HPmacro *HPFindMacro(const HPID &id, bool withAlias = true);

// A definition replaces the macro with its ID. Without memory it stays open and records nothing.
void HPMacroStartDefine(const HPID &id);
void HPMacroAppend(byte_span bytes);
void HPMacroDropLastByte();  // it was pushed back, and will be read again
void HPMacroEndDefine();
void HPMacroCancelDefine();  // ends it, and deletes the macro

void HPMacroDelete(const HPID &id);
void HPMacroDeleteAll(bool permanentToo);
void HPMacroSetPermanent(const HPID &id, bool permanent);

// Makes the ID an alias of the macro with that name, which is loaded if necessary.
void HPMacroAssociate(const HPID &id, std::string_view name);
void HPMacroDropID(const HPID &id);
void HPMacroDropAliases();
