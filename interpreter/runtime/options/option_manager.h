// option_manager.h: every setting of the interpreter, each with a factory, a default and a current
// value.
//
// The factory value is constant. The default survives jobs, for stored options as a bit field of
// the byte store (nv_store.h). The current value is the one in force for the job that runs. On
// LocalTalk, EtherTalk, the parallel and the serial ports, setting a default sets the current
// value, too.
//
// Options are addressed as (option, entity), see options.h. An option that its entity doesn't have,
// one of another kind and a value that the option can't take are programming errors and fatal:
// check text from outside with OMCheckText (option_text.h) first.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "interpreter/runtime/options/options.h"

// What an option holds. A volatile option of 0 and 1 counts as an integer, also for the functions
// of option_text.h, though it can be read and set as a boolean.
enum OMclass : int { OMCLASS_INTEGER, OMCLASS_BOOLEAN, OMCLASS_ENUM, OMCLASS_STRING };

// The groups that OMFactoryToDefault and OMDefaulttoCurrent copy.
enum OMgroup : int {
    OMGROUP_LANGUAGE,  // only OMLANGUAGE
    OMGROUP_PJL,       // what PJL resets
    OMGROUP_NONE,
    OMGROUP_ALL
};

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
// default current. As long as the store opens empty (nv_store.h), the signature is always missing.
// The mode isn't used. Returns 0, or -1 when the store can't be opened.
int OMPrologue(int mode);
int OMEpilogue();  // leaves all values as they are, and returns 0

// Removes the store's signature, for the next OMPrologue().
void OMnvInvalidate();

OMclass OMGetOptionClass(int option, int entity);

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
// Too few are fatal: a default or factory value needs room for the longest string of its option.
void OMGetCurrentString(int option, int entity, char *buffer, int len);
void OMGetDefaultString(int option, int entity, char *buffer, int len);
void OMGetFactoryString(int option, int entity, char *buffer, int len);
// Shortens a string that is too long, in the caller's buffer too. As a default it would be fatal.
void OMSetCurrentString(int option, int entity, char *string);
void OMSetDefaultString(int option, int entity, const char *string);

// Adds 1 to the current value and makes it the default too. Returns 0.
int OMIncrement(int option, int entity);

// Walk the values of an integer or enumerated option from the lowest to the highest: 1 while there
// is a value, 0 after the last, -1 for strings. The lowest enumerated value has the highest value
// id.
int OMGetMinValue(int option, int entity, int *value);
int OMGetNextValue(int option, int entity, int *value);

// For one option: default to current, factory to default. Return 0.
int OMd2c(int option, int entity);
int OMf2d(int option, int entity);
// The same for all options of a group.
void OMFactoryToDefault(OMgroup group);
void OMDefaulttoCurrent(OMgroup group);

// While the defaults are locked (a PJL password is in force) the OMTrySet functions change nothing
// and return 1; otherwise they return 0. The other setters ignore the lock.
void OMSetDefaultsUnlocked(int flag);
int OMDefaultsUnlocked();
int OMTrySetDefaultInt(int option, int entity, int value);
int OMTrySetDefaultBool(int option, int entity, int value);
int OMTrySetDefaultEnum(int option, int entity, int value);
int OMTrySetDefaultString(int option, int entity, const char *string);

// Calls the function for every option of every entity; the first non-zero result ends the walk.
int OMDoForAll(int (*function)(int option, int entity));

// The host knows the options by their names in this language, whatever the current one is.
constexpr int OM_FIRST_LANGUAGE = 0;

// Names: null for an unknown id, 0 for an unknown name. OMOptionName() answers in the current
// language (OMSetLanguage() in option_text.h), OMOptionIdByName() knows OM_FIRST_LANGUAGE alone.
const char *OMOptionName(int option);
const char *OMOptionNameIn(int option, int language);
const char *OMEntityName(int entity);
int OMOptionIdByName(const char *text);
int OMEntityIdByName(const char *text);
// The name of one of the option's values, in the current language. Any other value is fatal;
// OMNameOfValue() in option_text.h answers null for it.
const char *OMEnumName(int option, int entity, int value);

// The start-up switches "-os<entity:opt>=<val>": sets the defaults they name, blanks the arguments
// it took and returns the number of faulty ones.
int startupOM2(int argc, char **argv);
// Explains these switches when "-help" is among the arguments. Returns 0.
int helpOM2(int argc, char **argv);
