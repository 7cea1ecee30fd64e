#include "interpreter/languages/pjl/pjl_variables.h"

#include <algorithm>

#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pjl/pjl_accessors.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr PJLrange none = {};
constexpr int any = EMULATION_NONE, pcl = EMULATION_PCL;
constexpr int printer = OMPRINTER, system_wide = OMSYSTEM;

constexpr PJLvariable PJLvarTable[] = {
    {"COPIES", PJLVAR_INTEGER, false, any, OMNCOPIES, system_wide, &PJLnumeric, {1, 999, 1}},
    {"PAPER", PJLVAR_ENUM, false, any, OMPAPERSIZE, printer, &PJLenumerated, none},
    {"PAPERTYPE", PJLVAR_ENUM, false, any, PAPERTYPE, printer, &PJLenumerated, none},
    {"DENSITY", PJLVAR_ENUM, false, any, DENSITY, printer, &PJLenumerated, none},
    {"JOBOWNER", PJLVAR_STRING, false, any, OMJOBOWNER, printer, &PJLstring, none},
    {"TONERMODULUS", PJLVAR_STRING, false, any, OMTONERMODULUS, printer, &PJLstring, none},
    {"MANUALFEED", PJLVAR_ONOFF, false, any, OMMANUALFEED, system_wide, &PJLonOff, none},
    {"PARALLELBIDI", PJLVAR_ONOFF, false, any, OMENABLE1284, OMPARALLEL, &PJLonOff, none},
    {"CLEARABLEWARNINGS", PJLVAR_ENUM, false, any, OMCLRWARN, system_wide, &PJLenumerated, none},
    {"AUTOCONT", PJLVAR_ONOFF, false, any, OMAUTOCONT, system_wide, &PJLonOff, none},
    {"INTRAY1", PJLVAR_ENUM, false, any, OMTRAY1, printer, &PJLenumerated, none},
    {"INTRAY2", PJLVAR_ENUM, false, any, OMTRAY2, printer, &PJLenumerated, none},
    {"INTRAY1SIZE", PJLVAR_ENUM, true, any, OMTRAY1_SIZE, printer, &PJLenumerated, none},
    {"INTRAY2SIZE", PJLVAR_ENUM, true, any, OMTRAY2_SIZE, printer, &PJLenumerated, none},
    {"TRAY1PAPER", PJLVAR_ENUM, true, any, OMTRAY1_INSERTED, printer, &PJLenumerated, none},
    {"TRAY2PAPER", PJLVAR_ENUM, true, any, OMTRAY2_INSERTED, printer, &PJLenumerated, none},
    {"OUTPUTMODE", PJLVAR_ENUM, false, any, OMOUTPUTMODE, printer, &PJLenumerated, none},
    {"SIZEREQUESTED", PJLVAR_ONOFF, false, any, OMSIZEREQUESTED, printer, &PJLonOff, none},
    {"ORIENTATIONREQUESTED", PJLVAR_ENUM, false, any, OMORIENTATIONREQUESTED, printer,
     &PJLenumerated, none},
    {"CUSTOMWIDTH",
     PJLVAR_INTEGER,
     false,
     any,
     OMCUSTOMWIDTH,
     printer,
     &PJLnumeric,
     {1, 254000, 1}},
    {"CUSTOMHEIGHT",
     PJLVAR_INTEGER,
     false,
     any,
     OMCUSTOMHEIGHT,
     printer,
     &PJLnumeric,
     {1, 254000, 1}},
    {"CUSTOMMARGIN",
     PJLVAR_INTEGER,
     false,
     any,
     OMCUSTOMMARGIN,
     printer,
     &PJLnumeric,
     {0, 2540, 1}},
    {"RENDERMODEL", PJLVAR_ENUM, false, any, PJLRENDERMODEL, system_wide, &PJLenumerated, none},
    {"PLANESINUSE", PJLVAR_INTEGER, false, any, OMPLANESINUSE, system_wide, &PJLnumeric, {0, 3, 1}},
    {"PASSWORD", PJLVAR_INTEGER, false, any, OMPASSWORD, system_wide, &PJLpassword, {0, 65535, 1}},
    {"CPLOCK", PJLVAR_ONOFF, false, any, OMCPLOCK, system_wide, &PJLlock, none},
    {"DISKLOCK", PJLVAR_ONOFF, false, any, OMDISKLOCK, system_wide, &PJLlock, none},
    {"PERSONALITY", PJLVAR_ENUM, false, any, OMPERSONALITY, system_wide, &PJLenumerated, none},
    {"STATEPRESERVATION", PJLVAR_ONOFF, false, any, OMSTATEPRESERVATION, system_wide,
     &PJLstatePreservation, none},
    {"QTY", PJLVAR_INTEGER, false, any, OMQTY, system_wide, &PJLnumeric, {1, 999, 1}},
    {"ORIENTATION", PJLVAR_ENUM, false, any, OMORIENT, OMHPPCL4, &PJLorientation, none},
    {"FORMLINES", PJLVAR_INTEGER, false, any, OMVMI, OMHPPCL4, &PJLformLines, {5, 128, 1}},
    {"FONTSOURCE", PJLVAR_ENUM, false, pcl, OMFONTSRC, OMHPPCL4, &PJLfontSource, none},
    {"FONTNUMBER", PJLVAR_INTEGER, false, pcl, OMFONTNUM, OMHPPCL4, &PJLfontNumber, none},
    {"PITCH", PJLVAR_FLOAT, false, pcl, OMFONTPITCH, OMHPPCL4, &PJLhundredths, {44, 9999, 1}},
    {"PTSIZE", PJLVAR_FLOAT, false, pcl, OMFONTSIZE, OMHPPCL4, &PJLhundredths, {400, 99975, 25}},
    {"SYMSET", PJLVAR_ENUM, false, pcl, OMSYMSET, OMHPPCL4, &PJLsymbolSet, none},
    {"BLANKSUPPRESS", PJLVAR_ONOFF, false, any, OMBLANKSUPPRESS, system_wide, &PJLonOff, none},
    {"WIDEA4", PJLVAR_ONOFF, false, any, OMWIDEA4, OMHPPCL4, &PJLonOff, none},
    {"DUPLEX", PJLVAR_ONOFF, false, any, OMDUPLEX, system_wide, &PJLonOff, none},
    {"BINDING", PJLVAR_ENUM, false, any, OMBINDINGEDGE, system_wide, &PJLenumerated, none},
};

int set(std::span<PJLtoken> parameters, int personality, PJLlevel level)
{
    const PJLvariable *variable = PJLvarFind(parameters[0].view(), personality);
    if (!variable)
        return PJL_UNKNOWN_OPTION;
    if (variable->readOnly)
        return PJL_READONLY;
    return variable->accessor->write(*variable, level, parameters[1]);
}

int get(std::span<PJLtoken> parameters, int personality, PJLlevel level,
        const PJLvariable *&variable, PJLvalue &value)
{
    variable = PJLvarFind(parameters[0].view(), personality);
    if (!variable)
        return PJL_UNKNOWN_OPTION;
    return variable->accessor->read(*variable, level, value);
}

}  // namespace

std::span<const PJLvariable> PJLvariables()
{
    return PJLvarTable;
}

const char *PJLpersonalityPrefix(int personality)
{
    return personality == EMULATION_PCL ? "LPARM:PCL " : "";
}

const PJLvariable *PJLvarFind(std::string_view name, int personality)
{
    auto variable = std::ranges::find_if(PJLvarTable, [&](const PJLvariable &row) {
        return row.name == name && row.personality == personality;
    });
    return variable == std::end(PJLvarTable) ? nullptr : variable;
}

// The fonts of the current source decide which font numbers there are.
PJLrange PJLrangeOf(const PJLvariable &variable)
{
    if (variable.accessor != &PJLfontNumber)
        return variable.range;
    PJLrange fonts = {0, 0, 1};
    HPCountFontsOfSource(OMGetCurrentInt(OMFONTSRC, OMHPPCL4), fonts.minimum, fonts.maximum);
    return fonts;
}

int PJLSetCurrent(std::span<PJLtoken> parameters, int personality)
{
    PJLtrace("PJLSetCurrent(): called\n");
    return set(parameters, personality, PJLlevel::current);
}

int PJLSetDefault(std::span<PJLtoken> parameters, int personality)
{
    PJLtrace("PJLSetDefault(): called\n");
    return set(parameters, personality, PJLlevel::defaults);
}

int PJLGetCurrent(std::span<PJLtoken> parameters, int personality, const PJLvariable *&variable,
                  PJLvalue &value)
{
    return get(parameters, personality, PJLlevel::current, variable, value);
}

int PJLGetDefault(std::span<PJLtoken> parameters, int personality, const PJLvariable *&variable,
                  PJLvalue &value)
{
    int code = get(parameters, personality, PJLlevel::defaults, variable, value);
    if (variable && variable->accessor == &PJLpassword)
        PJLlockDefaults();
    return code;
}

// Variables that have a default only show that.
void PJLlistValue(const PJLvariable &variable, PJLvalue &value)
{
    if (variable.accessor->read(variable, PJLlevel::current, value) == PJL_DEFAULT_ONLY)
        variable.accessor->read(variable, PJLlevel::defaults, value);
}

int PJLReset()
{
    PJLtrace("PJLReset() called\n");
    OMDefaulttoCurrent(OMGROUP_PJL);
    return PJL_OK;
}

int PJLInitialize()
{
    PJLtrace("PJLInitialize() called\n");
    if (!OMDefaultsUnlocked())
        return PJL_LOCKED;
    OMFactoryToDefault(OMGROUP_PJL);
    OMDefaulttoCurrent(OMGROUP_PJL);
    return PJL_OK;
}

void PJLlockDefaults()
{
    if (OMGetDefaultInt(OMPASSWORD, OMSYSTEM))
        OMSetDefaultsUnlocked(0);
}
