// Which output drivers there are, and which one prints.
#include <cctype>
#include <iterator>

#include "interpreter/output/drivers/od.h"
#include "interpreter/output/drivers/odhdw.h"
#include "interpreter/output/drivers/render_model.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

struct driver_row {
    int driver;
    const char *name;
    const ODdriverOps *operations;
    bool is_installed;
};

driver_row drivers[] = {
    {OD_PAGE_OUTPUT_QUEUE, "Page Output Queue", &poqDriverOps, false},
    {OD_NULL, "null", &nullDriverOps, false},
};

ODenvironment environment;
bool been_here_done_me;  // the switches are read

void PDIprintDriverHelp()
{
    BIOSprintf("Output drivers:");
    for (const driver_row &row : drivers)
        BIOSprintf(" %s%c", row.name, &row == std::end(drivers) - 1 ? '\n' : ',');
    BIOSprintf(" -O<driver>      output driver selection:\n");
    BIOSprintf(" -ON or -On        Null output\n");
    BIOSprintf("\n");
}

}  // namespace

int startupOutputDrivers1(int argc, char *argv[])
{
    environment.selected = OD_PAGE_OUTPUT_QUEUE;
    if (optIsGiven(argc, argv, "-help"))
        PDIprintDriverHelp();
    return 0;
}

int startupOutputDrivers2(int argc, char *argv[])
{
    been_here_done_me = true;
    for (char **pageopt_argv = argv + 1; pageopt_argv < argv + argc; ++pageopt_argv) {
        DBGassert(*pageopt_argv != NULL);
        const char *text = *pageopt_argv;
        if (*text == '-')  // the switch may come without it
            ++text;
        if (*text != 'O')
            continue;
        DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupOutputDrivers2: O switch\n");
        char choice = text[1];
        **pageopt_argv = 0;  // so that nobody else reads it
        if (choice == 'N' || choice == 'n') {
            environment.selected = OD_NULL;
            DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "startupOutputDrivers2: null output driver\n");
        } else if (choice == 'O') {
            environment.selected = OD_PAGE_OUTPUT_QUEUE;
        } else {
            DBGwarn(DBG, "Invalid output driver selection\n");
            return -1;
        }
    }
    return 0;
}

int installAllDrivers()
{
    DBGassert(been_here_done_me);
    if (ODPrologue(std::size(drivers), environment.selected) != 0)
        return -1;
    for (driver_row &row : drivers) {
        row.is_installed = false;
        if (row.driver != environment.selected) {
            DBGprint(DBGOUTPUTDRIVER, OD_TRACE_INSTALL, "The %s driver will not be installed\n",
                     row.name);
            continue;
        }
        if (ODInstall(row.driver, row.name, &environment, row.operations) != 0) {
            uninstallAllDrivers();
            return -1;
        }
        row.is_installed = true;
    }
    return 0;
}

void uninstallAllDrivers()
{
    for (driver_row &row : drivers) {
        if (row.is_installed)
            ODUninstall(row.driver);
        row.is_installed = false;
    }
    ODEpilogue();
}

void simulatedDevicesList()
{
    BIOSprintf("Simulated output device features:\noutput model(s) supported:\n");
    for (const renderModel *model = renderModelTableGet(); model->value; ++model)
        if (model->option != RENDER_NONE)
            BIOSprintf(" -C%-13s %s\n", model->name, model->description);
    BIOSprintf("\nalso: duplexing (-osOMSYSTEM:OMDUPLEX=TRUE)\n");
    BIOSprintf("fixed resolution (%dx%d dpi); -R options will be ignored\n\n", OD_RESOLUTION,
               OD_RESOLUTION);
}
