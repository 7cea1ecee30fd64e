#include "interpreter/main/main.h"

#include <span>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/main/modules.h"
#include "interpreter/main/switches.h"
#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/options/host_options.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// Switches that must work before there is any memory, and the help of all modules.
void startup0(int argc, char *argv[])
{
    bool is_help = optIsGiven(argc, argv, "-help");
    if (is_help)
        mnUsage(argv[0]);
    if (DBGparseOptions(argc, argv))
        BIOSExit(1);
    BIOSPrologue();
    for (switchReader read : mainSwitchReaders)
        if (read(argc, argv))
            BIOSExit(1);
    if (is_help)
        BIOSExit(0);
}

[[noreturn]] void mainFatal(const char *step)
{
    BIOSprintf("main: cannot %s\n", step);
    BIOSExit(1);
}

void start(std::span<const mainModule> modules)
{
    for (const mainModule &module : modules)
        if (module.start())
            mainFatal(module.name);
}

void end(std::span<const mainModule> modules)
{
    for (auto module = modules.rbegin(); module != modules.rend(); ++module)
        if (module->end)
            module->end();
}

// Sends STARTUP, which comes back when no more jobs are to be waited for.
void run_jobs()
{
    STnodeType *nodeType = nodeTypeCreate("main", nullptr);
    if (!nodeType)
        mainFatal("nodeTypeCreate");
    STnode *node = nodeCreate(nodeType);
    if (!node)
        mainFatal("nodeCreate");
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "starting up\n");
    if (nodeSendControl(node, STARTUP, nullptr))
        mainFatal("send startup control message");
}

}  // namespace

void Juxmain(int argc, char *argv[])
{
    BIOSprintf("[Jux]-->Juxmain start...\n");
    startup0(argc, argv);  // -help, and switches that must work before there is any memory
    if (DBGmemoryMask() & DBGMEM_STARTUP)
        DBGreportMemory();

    ROMsetFiles(PDIbuiltInFiles());
    start(mainBase);
    if (startupMain2(argc, argv))  // switches for options, output drivers and render models
        mainFatal("startup2");
    start(mainServices);
    if (startup3(argc, argv))  // switches of the page languages
        mainFatal("startup3");
    OMDefaulttoCurrent(OMGROUP_ALL);
    BIOSstartHostOptions();

    run_jobs();

    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "shutting down\n");
    end(mainServices);
    end(mainBase);
    if (startup4(argc, argv))  // fails when there are switches that nobody has read
        mainFatal("startup4");
    BIOSTerminate();
}
