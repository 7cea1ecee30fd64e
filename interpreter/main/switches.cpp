#include "interpreter/main/switches.h"

#include <cstdlib>
#include <cstring>

#include "interpreter/languages/pclxl/pclxl.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/drivers/render_model.h"
#include "interpreter/render/display_list/builder.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr std::uint32_t trace_ignored_switches = 0x4;  // a level of DBGSYSTEM

// -Monst: how large display lists may grow, as a multiple of their rendered bands (builder.h).
int read_monster(int argc, char *argv[])
{
    const char *text;
    DLSetMonsterThresholdFactor(1);
    if (!optFindPrefix(argc, argv, &text, "-Monst"))
        return 0;
    double factor = std::strtod(text, nullptr);
    if (!(factor >= 1 && factor <= 20)) {
        BIOSprintf("fatal error: MonsterThresholdFactor %g outside valid range (arbitrarily 1 - "
                   "20)\n",
                   factor);
        return 1;
    }
    DLSetMonsterThresholdFactor(factor);
    DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupMain2: monster threshold factor %g\n", factor);
    optRemovePrefix(argc, argv, "-Monst");
    return 0;
}

bool set_model(const char *name)
{
    const renderModel *model = renderModelFindByName(name);
    if (!model) {
        DBGwarn(DBG, "Invalid or unsupported flag: -C%s\n", name);
        return false;
    }
    DBGwarn(DBG, "Setting PDL output rendering model(s) to %s\n", model->description);
    OMSetDefaultEnum(RENDERMODEL, OMSYSTEM, model->option);
    OMSetDefaultEnum(PCLRENDERMODEL, OMSYSTEM, model->option);
    return true;
}

// "600" or "600:600".
bool check_resolution(const char *text)
{
    int x = std::atoi(text);
    const char *colon = std::strchr(text, ':');
    if (!colon) {
        if (x != OD_RESOLUTION)
            BIOSprintf("Illegal resolution %d DPI rejected\n", x);
        else
            DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupPrint2: X resolution %d\n", x);
        return x == OD_RESOLUTION;
    }
    int y = std::atoi(colon + 1);
    if (x != OD_RESOLUTION || y != OD_RESOLUTION) {
        BIOSprintf("Illegal resolution %dx%d DPI in the (only) resolution build (%dx%d)\n", x, y,
                   OD_RESOLUTION, OD_RESOLUTION);
        return false;
    }
    DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupPrint2: %dx%d resolution\n", x, y);
    return true;
}

// -C (render model) and -R (resolution), whose hyphens may be missing.
int startupPrint2(int argc, char *argv[])
{
    bool is_model_given = false;
    bool is_good = true;
    for (int i = 1; i < argc; ++i) {
        const char *letter = argv[i];
        if (*letter == '-')
            ++letter;
        if (*letter == 'C') {
            is_model_given = true;
            is_good &= set_model(letter + 1);
        } else if (*letter == 'R') {
            is_good &= check_resolution(letter + 1);
        } else {
            continue;
        }
        argv[i][0] = 0;
    }
    if (!is_model_given && DBGenabled(DBG)) {
        int model = OMGetCurrentEnum(PCLRENDERMODEL, OMSYSTEM);
        BIOSprintf("Using default output model(s):\n");
        BIOSprintf("  PCL:  %s\n", renderModelLookup(model)->description);
    }
    return is_good ? 0 : -1;
}

}  // namespace

int startupMain2(int argc, char *argv[])
{
    if (optFindExact(argc, argv, "-J")) {
        OMSetDefaultBool(OMFOREVER, OMSYSTEM, 1);
        DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupMain2: forever\n");
    }
    if (int error = read_monster(argc, argv))
        return error;
    if (optFindExact(argc, argv, "-panel"))  // there is none: no effect
        DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupMain2: panel\n");
    if (int error = startupOM2(argc, argv))
        return error;
    if (int error = startupOutputDrivers2(argc, argv))
        return error;
    return startupPrint2(argc, argv);
}

int startup3(int argc, char *argv[])
{
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupPCL3\n");
    if (optFindExact(argc, argv, "-epc")) {
        OMSetDefaultString(OMPIPELINE, OMSYSTEM, OMcountedString("PCL5"));
        DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupPCL3: set OMPIPELINE = PCL5\n");
    }
    DBGprint(DBGSYSTEM, trace_ignored_switches,
             "startupPCL3: -d is NOT enabled in \"gray\" or \"no color adjustment\" builds\n");
    optRemovePrefix(argc, argv, "-d");
    if (optFindExact(argc, argv, "-w")) {
        DBGsetWarnings(DBGPDI1, 0);
        DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupPCL3: set PDI1_warnings FALSE\n");
    }
    return startupXL3(argc, argv);
}

int startup4(int argc, char *argv[])
{
    int found = 0;
    for (int i = 1; i < argc; ++i) {
        if (!argv[i][0])
            continue;
        if (!found)
            BIOSprintf("fatal error: unrecognized command line args were found: ");
        found = 1;
        BIOSprintf(" %s\n", argv[i]);
    }
    return found;
}
