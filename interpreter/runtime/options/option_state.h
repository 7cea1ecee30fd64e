// option_state.h: what the sources of the option manager share.
#pragma once

struct OMoption;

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
