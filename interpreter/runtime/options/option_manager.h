// option_manager.h: every setting of the interpreter, each with a factory, a default and a current
// value.
//
// The factory value is constant. The default survives jobs, for stored options as a bit field of
// the byte store (nv_store.h). The current value is the one in force for the job that runs.
//
// Options are addressed as (option, entity), see options.h. An option that its entity doesn't have,
// one of another kind and a value that the option can't take are programming errors and fatal:
// check text from outside with OMCheckText (option_text.h) first.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "interpreter/runtime/options/options.h"

// What an option holds, as PJL and the switches see it.
enum OMclass : int { OMCLASS_INTEGER, OMCLASS_BOOLEAN, OMCLASS_ENUM, OMCLASS_STRING };

// The groups that OMFactoryToDefault and OMDefaulttoCurrent copy.
enum OMgroup : int { OMGROUP_LANGUAGE, OMGROUP_PJL, OMGROUP_NONE, OMGROUP_ALL };

// String values travel counted: a length byte, then the characters, without a terminator.
// This holds one of up to 255 characters; longer text is cut.
class OMcountedString {
public:
    OMcountedString() = default;
    explicit OMcountedString(std::string_view text);

    operator char *() { return bytes.data(); }
    operator const char *() const { return bytes.data(); }
    std::string_view text() const;

    static constexpr int capacity = 255;

private:
    std::array<char, 1 + capacity> bytes{};
};

// Opens the store, restores the factory defaults when its signature is missing, and makes every
// default current. The mode isn't used. Returns 0, or -1 when the store can't be opened.
int OMPrologue(int mode);
int OMEpilogue();

// Forgets the stored defaults: the next OMPrologue starts from the factory values.
void OMnvInvalidate();

int OMGetOptionClass(int option, int entity);

// 0 when an integer or boolean option can take the value, else -1.
int OMCheckInt(int option, int entity, int value);

int OMGetCurrentInt(int option, int entity);
int OMGetDefaultInt(int option, int entity);
int OMGetFactoryInt(int option, int entity);
void OMSetCurrentInt(int option, int entity, int value);
void OMSetDefaultInt(int option, int entity, int value);

int OMGetCurrentBool(int option, int entity);
int OMGetDefaultBool(int option, int entity);
int OMGetFactoryBool(int option, int entity);
void OMSetCurrentBool(int option, int entity, int value);
void OMSetDefaultBool(int option, int entity, int value);

// Enumerated values are value ids (options.h).
int OMGetCurrentEnum(int option, int entity);
int OMGetDefaultEnum(int option, int entity);
int OMGetFactoryEnum(int option, int entity);
void OMSetCurrentEnum(int option, int entity, int value);
void OMSetDefaultEnum(int option, int entity, int value);

// Counted strings. `len` is the number of characters that the buffer holds after its length byte.
void OMGetCurrentString(int option, int entity, char *buffer, int len);
void OMGetDefaultString(int option, int entity, char *buffer, int len);
void OMGetFactoryString(int option, int entity, char *buffer, int len);
// A string that is too long is shortened, in the caller's buffer too.
void OMSetCurrentString(int option, int entity, char *string);
void OMSetDefaultString(int option, int entity, const char *string);

// Adds 1 to the current value and makes it the default too.
int OMIncrement(int option, int entity);

// Walks the values of an integer or enumerated option upward: 1 while there is a value, 0 after the
// last, -1 for strings.
int OMGetMinValue(int option, int entity, int *value);
int OMGetNextValue(int option, int entity, int *value);

// For one option: default to current, factory to default.
int OMd2c(int option, int entity);
int OMf2d(int option, int entity);
void OMFactoryToDefault(int group);
void OMDefaulttoCurrent(int group);

// While the defaults are locked (a PJL password is in force) the gated setters change nothing and
// return 1; otherwise they return 0.
void OMSetDefaultsUnlocked(int flag);
int OMDefaultsUnlocked();
int OMTrySetDefaultInt(int option, int entity, int value);
int OMTrySetDefaultBool(int option, int entity, int value);
int OMTrySetDefaultEnum(int option, int entity, int value);
int OMTrySetDefaultString(int option, int entity, const char *string);

// Calls the function for every option of every entity; the first non-zero result ends the walk.
int OMDoForAll(int (*function)(int option, int entity));

// Names: null for an unknown id, 0 for an unknown name.
const char *OMOptionName(int option);
const char *OMOptionNameIn(int option, int language);
const char *OMEntityName(int entity);
int OMOptionIdByName(const char *text);
int OMEntityIdByName(const char *text);
// The name of one of the option's values.
const char *OMEnumName(int option, int entity, int value);

// The start-up switches "-os<entity:opt>=<val>": sets the defaults they name, blanks the arguments
// it took and returns the number of faulty ones.
int startupOM2(int argc, char **argv);
int helpOM2(int argc, char **argv);
