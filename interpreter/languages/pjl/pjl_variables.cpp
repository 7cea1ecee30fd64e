#include "interpreter/languages/pjl/pjl_variables.h"

#include <algorithm>

#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pjl/pjl_accessors.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr int any = EMULATION_NONE, pcl = EMULATION_PCL;

// clang-format off
constexpr PJLvariable PJLvarTable[] = {
    {"COPIES", PJLVAR_INTEGER, false, any, OMNCOPIES, OMSYSTEM, &PJLnumeric, {1, 999, 1}},
    {"PAPER", PJLVAR_ENUM, false, any, OMPAPERSIZE, OMPRINTER, &PJLenumerated},
    {"PAPERTYPE", PJLVAR_ENUM, false, any, PAPERTYPE, OMPRINTER, &PJLenumerated},
    {"DENSITY", PJLVAR_ENUM, false, any, DENSITY, OMPRINTER, &PJLenumerated},
    {"JOBOWNER", PJLVAR_STRING, false, any, OMJOBOWNER, OMPRINTER, &PJLstring},
    {"TONERMODULUS", PJLVAR_STRING, false, any, OMTONERMODULUS, OMPRINTER, &PJLstring},
    {"MANUALFEED", PJLVAR_ONOFF, false, any, OMMANUALFEED, OMSYSTEM, &PJLonOff},
    {"PARALLELBIDI", PJLVAR_ONOFF, false, any, OMENABLE1284, OMPARALLEL, &PJLonOff},
    {"CLEARABLEWARNINGS", PJLVAR_ENUM, false, any, OMCLRWARN, OMSYSTEM, &PJLenumerated},
    {"AUTOCONT", PJLVAR_ONOFF, false, any, OMAUTOCONT, OMSYSTEM, &PJLonOff},
    {"INTRAY1", PJLVAR_ENUM, false, any, OMTRAY1, OMPRINTER, &PJLenumerated},
    {"INTRAY2", PJLVAR_ENUM, false, any, OMTRAY2, OMPRINTER, &PJLenumerated},
    {"INTRAY1SIZE", PJLVAR_ENUM, true, any, OMTRAY1_SIZE, OMPRINTER, &PJLenumerated},
    {"INTRAY2SIZE", PJLVAR_ENUM, true, any, OMTRAY2_SIZE, OMPRINTER, &PJLenumerated},
    {"TRAY1PAPER", PJLVAR_ENUM, true, any, OMTRAY1_INSERTED, OMPRINTER, &PJLenumerated},
    {"TRAY2PAPER", PJLVAR_ENUM, true, any, OMTRAY2_INSERTED, OMPRINTER, &PJLenumerated},
    {"OUTPUTMODE", PJLVAR_ENUM, false, any, OMOUTPUTMODE, OMPRINTER, &PJLenumerated},
    {"SIZEREQUESTED", PJLVAR_ONOFF, false, any, OMSIZEREQUESTED, OMPRINTER, &PJLonOff},
    {"ORIENTATIONREQUESTED", PJLVAR_ENUM, false, any, OMORIENTATIONREQUESTED, OMPRINTER,
     &PJLenumerated},
    // These three are in hundredths of a millimetre.
    {"CUSTOMWIDTH", PJLVAR_INTEGER, false, any, OMCUSTOMWIDTH, OMPRINTER,
     &PJLnumeric, {1, 254000, 1}},
    {"CUSTOMHEIGHT", PJLVAR_INTEGER, false, any, OMCUSTOMHEIGHT, OMPRINTER,
     &PJLnumeric, {1, 254000, 1}},
    {"CUSTOMMARGIN", PJLVAR_INTEGER, false, any, OMCUSTOMMARGIN, OMPRINTER,
     &PJLnumeric, {0, 2540, 1}},
    {"RENDERMODEL", PJLVAR_ENUM, false, any, PJLRENDERMODEL, OMSYSTEM, &PJLenumerated},
    {"PLANESINUSE", PJLVAR_INTEGER, false, any, OMPLANESINUSE, OMSYSTEM, &PJLnumeric, {0, 3, 1}},
    {"PASSWORD", PJLVAR_INTEGER, false, any, OMPASSWORD, OMSYSTEM, &PJLpassword, {0, 65535, 1}},
    {"CPLOCK", PJLVAR_ONOFF, false, any, OMCPLOCK, OMSYSTEM, &PJLlock},
    {"DISKLOCK", PJLVAR_ONOFF, false, any, OMDISKLOCK, OMSYSTEM, &PJLlock},
    {"PERSONALITY", PJLVAR_ENUM, false, any, OMPERSONALITY, OMSYSTEM, &PJLenumerated},
    {"STATEPRESERVATION", PJLVAR_ONOFF, false, any, OMSTATEPRESERVATION, OMSYSTEM,
     &PJLstatePreservation},
    {"QTY", PJLVAR_INTEGER, false, any, OMQTY, OMSYSTEM, &PJLnumeric, {1, 999, 1}},
    {"ORIENTATION", PJLVAR_ENUM, false, any, OMORIENT, OMHPPCL4, &PJLorientation},
    {"FORMLINES", PJLVAR_INTEGER, false, any, OMVMI, OMHPPCL4, &PJLformLines, {5, 128, 1}},
    {"FONTSOURCE", PJLVAR_ENUM, false, pcl, OMFONTSRC, OMHPPCL4, &PJLfontSource},
    {"FONTNUMBER", PJLVAR_INTEGER, false, pcl, OMFONTNUM, OMHPPCL4, &PJLfontNumber},
    {"PITCH", PJLVAR_FLOAT, false, pcl, OMFONTPITCH, OMHPPCL4, &PJLhundredths, {44, 9999, 1}},
    {"PTSIZE", PJLVAR_FLOAT, false, pcl, OMFONTSIZE, OMHPPCL4, &PJLhundredths, {400, 99975, 25}},
    {"SYMSET", PJLVAR_ENUM, false, pcl, OMSYMSET, OMHPPCL4, &PJLsymbolSet},
    {"BLANKSUPPRESS", PJLVAR_ONOFF, false, any, OMBLANKSUPPRESS, OMSYSTEM, &PJLonOff},
    {"WIDEA4", PJLVAR_ONOFF, false, any, OMWIDEA4, OMHPPCL4, &PJLonOff},
    {"DUPLEX", PJLVAR_ONOFF, false, any, OMDUPLEX, OMSYSTEM, &PJLonOff},
    {"BINDING", PJLVAR_ENUM, false, any, OMBINDINGEDGE, OMSYSTEM, &PJLenumerated},
};
// clang-format on

int set(std::span<PJLtoken> parameters, int personality, PJLlevel level)
{
    const PJLvariable *variable = PJLvarFind(parameters[0].view(), personality);
    if (!variable)
        return PJL_UNKNOWN_OPTION;
    if (variable->readOnly)
        return PJL_READONLY;
    int code = variable->accessor->write(*variable, level, parameters[1]);
    if (code == PJL_OK && variable->option == OMPERSONALITY)
        PJLtrace("%s Personality set to %.*s\n", level == PJLlevel::current ? "Current" : "Default",
                 parameters[1].length, parameters[1].text);
    return code;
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
