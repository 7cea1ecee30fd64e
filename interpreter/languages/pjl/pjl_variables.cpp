#include "interpreter/languages/pjl/pjl_variables.h"

#include <algorithm>

#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pjl/pjl_accessors.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr bool settable = false, read_only = true;
constexpr int any = EMULATION_NONE, pcl = EMULATION_PCL;

// clang-format off
constexpr PJLvariable PJLvarTable[] = {
    {"COPIES", PJLVAR_INTEGER, settable, any, OMNCOPIES, OMSYSTEM, &PJLnumeric, {1, 999, 1}},
    {"PAPER", PJLVAR_ENUM, settable, any, OMPAPERSIZE, OMPRINTER, &PJLenumerated},
    {"PAPERTYPE", PJLVAR_ENUM, settable, any, PAPERTYPE, OMPRINTER, &PJLenumerated},
    {"DENSITY", PJLVAR_ENUM, settable, any, DENSITY, OMPRINTER, &PJLenumerated},
    {"JOBOWNER", PJLVAR_STRING, settable, any, OMJOBOWNER, OMPRINTER, &PJLstring},
    {"TONERMODULUS", PJLVAR_STRING, settable, any, OMTONERMODULUS, OMPRINTER, &PJLstring},
    {"MANUALFEED", PJLVAR_ONOFF, settable, any, OMMANUALFEED, OMSYSTEM, &PJLonOff},
    {"PARALLELBIDI", PJLVAR_ONOFF, settable, any, OMENABLE1284, OMPARALLEL, &PJLonOff},
    {"CLEARABLEWARNINGS", PJLVAR_ENUM, settable, any, OMCLRWARN, OMSYSTEM, &PJLenumerated},
    {"AUTOCONT", PJLVAR_ONOFF, settable, any, OMAUTOCONT, OMSYSTEM, &PJLonOff},
    {"INTRAY1", PJLVAR_ENUM, settable, any, OMTRAY1, OMPRINTER, &PJLenumerated},
    {"INTRAY2", PJLVAR_ENUM, settable, any, OMTRAY2, OMPRINTER, &PJLenumerated},
    {"INTRAY1SIZE", PJLVAR_ENUM, read_only, any, OMTRAY1_SIZE, OMPRINTER, &PJLenumerated},
    {"INTRAY2SIZE", PJLVAR_ENUM, read_only, any, OMTRAY2_SIZE, OMPRINTER, &PJLenumerated},
    {"TRAY1PAPER", PJLVAR_ENUM, read_only, any, OMTRAY1_INSERTED, OMPRINTER, &PJLenumerated},
    {"TRAY2PAPER", PJLVAR_ENUM, read_only, any, OMTRAY2_INSERTED, OMPRINTER, &PJLenumerated},
    {"OUTPUTMODE", PJLVAR_ENUM, settable, any, OMOUTPUTMODE, OMPRINTER, &PJLenumerated},
    {"SIZEREQUESTED", PJLVAR_ONOFF, settable, any, OMSIZEREQUESTED, OMPRINTER, &PJLonOff},
    {"ORIENTATIONREQUESTED", PJLVAR_ENUM, settable, any, OMORIENTATIONREQUESTED, OMPRINTER,
     &PJLenumerated},
    // These three are in hundredths of a millimetre.
    {"CUSTOMWIDTH", PJLVAR_INTEGER, settable, any, OMCUSTOMWIDTH, OMPRINTER,
     &PJLnumeric, {1, 254000, 1}},
    {"CUSTOMHEIGHT", PJLVAR_INTEGER, settable, any, OMCUSTOMHEIGHT, OMPRINTER,
     &PJLnumeric, {1, 254000, 1}},
    {"CUSTOMMARGIN", PJLVAR_INTEGER, settable, any, OMCUSTOMMARGIN, OMPRINTER,
     &PJLnumeric, {0, 2540, 1}},
    {"RENDERMODEL", PJLVAR_ENUM, settable, any, PJLRENDERMODEL, OMSYSTEM, &PJLenumerated},
    {"PLANESINUSE", PJLVAR_INTEGER, settable, any, OMPLANESINUSE, OMSYSTEM, &PJLnumeric, {0, 3, 1}},
    {"PASSWORD", PJLVAR_INTEGER, settable, any, OMPASSWORD, OMSYSTEM, &PJLpassword, {0, 65535, 1}},
    {"CPLOCK", PJLVAR_ONOFF, settable, any, OMCPLOCK, OMSYSTEM, &PJLlock},
    {"DISKLOCK", PJLVAR_ONOFF, settable, any, OMDISKLOCK, OMSYSTEM, &PJLlock},
    {"PERSONALITY", PJLVAR_ENUM, settable, any, OMPERSONALITY, OMSYSTEM, &PJLenumerated},
    {"STATEPRESERVATION", PJLVAR_ONOFF, settable, any, OMSTATEPRESERVATION, OMSYSTEM,
     &PJLstatePreservation},
    {"QTY", PJLVAR_INTEGER, settable, any, OMQTY, OMSYSTEM, &PJLnumeric, {1, 999, 1}},
    {"ORIENTATION", PJLVAR_ENUM, settable, any, OMORIENT, OMHPPCL4, &PJLorientation},
    {"FORMLINES", PJLVAR_INTEGER, settable, any, OMVMI, OMHPPCL4, &PJLformLines, {5, 128, 1}},
    {"FONTSOURCE", PJLVAR_ENUM, settable, pcl, OMFONTSRC, OMHPPCL4, &PJLfontSource},
    {"FONTNUMBER", PJLVAR_INTEGER, settable, pcl, OMFONTNUM, OMHPPCL4, &PJLfontNumber},
    {"PITCH", PJLVAR_FLOAT, settable, pcl, OMFONTPITCH, OMHPPCL4, &PJLhundredths, {44, 9999, 1}},
    {"PTSIZE", PJLVAR_FLOAT, settable, pcl, OMFONTSIZE, OMHPPCL4, &PJLhundredths, {400, 99975, 25}},
    {"SYMSET", PJLVAR_ENUM, settable, pcl, OMSYMSET, OMHPPCL4, &PJLsymbolSet},
    {"BLANKSUPPRESS", PJLVAR_ONOFF, settable, any, OMBLANKSUPPRESS, OMSYSTEM, &PJLonOff},
    {"WIDEA4", PJLVAR_ONOFF, settable, any, OMWIDEA4, OMHPPCL4, &PJLonOff},
    {"DUPLEX", PJLVAR_ONOFF, settable, any, OMDUPLEX, OMSYSTEM, &PJLonOff},
    {"BINDING", PJLVAR_ENUM, settable, any, OMBINDINGEDGE, OMSYSTEM, &PJLenumerated},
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
    // Asking for the password's default also takes back the permission that JOB PASSWORD gave.
    if (variable && variable->accessor == &PJLpassword)
        PJLlockDefaults();
    return code;
}

// Reads the current value, or the default of a variable that has nothing else.
void PJLlistValue(const PJLvariable &variable, PJLvalue &value)
{
    if (variable.accessor->read(variable, PJLlevel::current, value) == PJL_DEFAULT_ONLY)
        variable.accessor->read(variable, PJLlevel::defaults, value);
}

void PJLaddValue(PJLreply &reply, const PJLvariable &variable, const PJLvalue &value)
{
    switch (variable.type) {
    case PJLVAR_FLOAT:
        reply.add("%.2f", value.number / 100.);
        break;
    case PJLVAR_INTEGER:
        if (variable.option == OMPASSWORD)
            reply.add("%s", value.number ? "ENABLED" : "DISABLED");
        else
            reply.add("%d", value.number);
        break;
    case PJLVAR_ENUM:
        reply.add("%s", value.text);
        break;
    case PJLVAR_ONOFF:
        reply.add("%s", value.number ? "ON" : "OFF");
        break;
    case PJLVAR_STRING:
        reply.add("\"%s\"", value.text);
        break;
    }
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
