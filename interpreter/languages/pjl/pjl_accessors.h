// pjl_accessors.h: the kinds of PJL variables.
#pragma once

#include "interpreter/languages/pjl/pjl_variables.h"

extern const PJLaccessor PJLnumeric;
extern const PJLaccessor PJLenumerated;
extern const PJLaccessor PJLstring;
extern const PJLaccessor PJLonOff;
extern const PJLaccessor PJLlock;  // ON/OFF, which has a default only
// A number, which has a default only. DEFAULT and DINQUIRE of it lock the defaults again.
extern const PJLaccessor PJLpassword;
extern const PJLaccessor PJLstatePreservation;
extern const PJLaccessor PJLorientation;
extern const PJLaccessor PJLformLines;  // from the line spacing and the page's length
extern const PJLaccessor PJLfontSource;
extern const PJLaccessor PJLfontNumber;
extern const PJLaccessor PJLhundredths;  // decimal numbers
extern const PJLaccessor PJLsymbolSet;
