// patterns.h: the fill patterns that a job has downloaded, by their IDs, and the current pattern.
#pragma once

#include <cstdint>
#include <span>

struct UDFPentry {
    std::int16_t id;    // that the job has given it
    std::int16_t fill;  // its fill code
    bool permanent;
};

std::span<const UDFPentry> UDFP_List();

int UDFP_Lookup(int id);  // the fill code, or 0

// Takes over one use of the fill. The pattern is temporary, and replaces one with the same ID.
void UDFP_Add(int fill, int id);

enum UDFPcontrol {
    UDFP_DELETE_ALL = 0,
    UDFP_DELETE_TEMPORARY = 1,
    UDFP_DELETE = 2,
    UDFP_MAKE_TEMPORARY = 4,
    UDFP_MAKE_PERMANENT = 5,
};
// `id` is for the last three. Other values of `control`, which a job may give, do nothing.
void UDFP_Control(int control, int id);

// These tell the device what `options` and `printer` hold. A pattern that is gone becomes black.
void HPApplyCurrentPattern();
void HPApplyPatternAnchor();
void HPApplyPatternRotation();
