// pjl_variables.h: the settings that PJL names.
//
// A variable is a view of one option of the option manager, which keeps its factory, default and
// current value. SET changes the current value, which lasts for the job; DEFAULT changes the
// default, unless a password protects the defaults.
#pragma once

#include <span>
#include <string_view>

class PJLreply;
struct PJLtoken;

enum PJLVarType { PJLVAR_FLOAT, PJLVAR_INTEGER, PJLVAR_ENUM, PJLVAR_ONOFF, PJLVAR_STRING };

enum class PJLlevel { defaults, current };

// The value of a variable: a number of hundredths for floats, 0 or 1 for ON/OFF.
struct PJLvalue {
    int number = 0;
    char text[256] = {};  // of enumerated variables and strings
};

struct PJLvariable;

// How a variable reads and writes its option. Both return a PJLcode; a write may have happened with
// a code that tells what became of the value.
struct PJLaccessor {
    int (*read)(const PJLvariable &variable, PJLlevel level, PJLvalue &value);
    int (*write)(const PJLvariable &variable, PJLlevel level, const PJLtoken &value);

    // One of the names that an enumerated variable can take; null behind the last. Callers ask for
    // them in order, from position 0.
    const char *(*choice)(const PJLvariable &variable, int position);
};

// What a number can be, in hundredths for floats.
struct PJLrange {
    int minimum, maximum, step;
};

struct PJLvariable {
    std::string_view name;
    PJLVarType type;
    bool readOnly;
    int personality;  // EMULATION_NONE or EMULATION_PCL
    int option, entity;
    const PJLaccessor *accessor;
    PJLrange range;
};

// "LPARM:PCL " for the variables of PCL, nothing for those of all languages.
const char *PJLpersonalityPrefix(int personality);

std::span<const PJLvariable> PJLvariables();
const PJLvariable *PJLvarFind(std::string_view name, int personality);  // null when unknown
PJLrange PJLrangeOf(const PJLvariable &variable);  // that of font numbers follows the font source

// The parameters are the variable's name and, to set it, its value. Return a PJLcode:
// PJL_UNKNOWN_OPTION when there is no such variable, which then is null.
int PJLSetCurrent(std::span<PJLtoken> parameters, int personality);
int PJLSetDefault(std::span<PJLtoken> parameters, int personality);
int PJLGetCurrent(std::span<PJLtoken> parameters, int personality, const PJLvariable *&variable,
                  PJLvalue &value);
int PJLGetDefault(std::span<PJLtoken> parameters, int personality, const PJLvariable *&variable,
                  PJLvalue &value);

// The value that the variable shows in a listing of all.
void PJLlistValue(const PJLvariable &variable, PJLvalue &value);

// Adds the value as hosts are told it; of a password only whether there is one.
void PJLaddValue(PJLreply &reply, const PJLvariable &variable, const PJLvalue &value);

// Make the defaults current; and make the factory values default and current, which a password
// prevents. Return PJL_OK or PJL_LOCKED.
int PJLReset();
int PJLInitialize();

// Protects the defaults when a password is set, until a job gives it.
void PJLlockDefaults();
