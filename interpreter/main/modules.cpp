#include "interpreter/main/modules.h"

#include <type_traits>

#include "interpreter/languages/pcl5/pcl5.h"
#include "interpreter/languages/pclxl/pclxl.h"
#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/sniffer/flusher.h"
#include "interpreter/languages/sniffer/sniffer.h"
#include "interpreter/main/application/appl.h"
#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/compression/compressor.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/render/screens/screen.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/files/fs.h"
#include "interpreter/runtime/files/fsi.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// Starts a module with a function that may have a result or none.
template <auto function, auto... arguments>
int begin()
{
    if constexpr (std::is_void_v<decltype(function(arguments...))>) {
        function(arguments...);
        return 0;
    } else {
        return function(arguments...);
    }
}

// Ends a module, and ignores the result.
template <auto function, auto... arguments>
void end()
{
    function(arguments...);
}

constexpr mainModule base_modules[] = {
    {"PMProlog", begin<PMProlog>, end<PMEpilog>},
    {"BuffMgrProlog", begin<BuffMgrProlog>, end<BuffMgrEpilog>},
    {"OMPrologue", begin<OMPrologue, 1>, end<OMEpilogue>},  // the mode isn't used
};

// The node that sends the engine's events.
int mnEventInit()
{
    STnodeType *nodeType = nodeTypeCreate("engine", nullptr);
    if (nodeType && nodeCreate(nodeType))
        return 0;
    BIOSprintf(nodeType ? "mnEventInit: cannot nodeCreate\n"
                        : "mnEventInit: cannot nodeTypeCreate\n");
    return 1;
}

// The sniffer asks the languages in this order. It comes last, so that jobs begin with it.
constexpr struct {
    const char *name;
    int (*install)();
} pipelines[] = {
    {"flusher", flusherInstall}, {"PJL", PJLInstall},   {"PCL5", PCL5InstallPipeline},
    {"PCLXL", installPCLXL},     {"Appl", installAppl}, {"sniffer", installsniffer},
};

int installAllPipelines()
{
    for (const auto &pipeline : pipelines)
        if (int error = pipeline.install()) {
            DBGwarn(DBG, "installAllPipelines: cannot install%s\n", pipeline.name);
            return error;
        }
    return 0;
}

constexpr mainModule service_modules[] = {
    {"FSIprologue", begin<FSIprologue>, end<FSIepilogue>},
    {"PJLProlog", begin<PJLFSProlog>, end<PJLFSEpilog, 0>},  // the mode isn't used
    {"FSProlog", begin<FSProlog>, end<FSEpilog>},
    {"installAllDrivers", begin<installAllDrivers>, end<uninstallAllDrivers>},
    {"eventPrologue", begin<eventHandlerPrologue>, end<eventHandlerEpilogue>},
    {"QMinit", begin<QMinit>, end<QMepilogue>},
    {"DLPrologue", begin<DLPrologue>, end<DLEpilogue>},
    {"cmprprolog", begin<cmprprolog>, end<cmprepilog>},
    {"installAllChannels", begin<installAllChannels>, end<removeAllChannels>},
    {"STPrologue", begin<STPrologue>, end<STEpilogue>},
    {"mnEventInit", mnEventInit, nullptr},
    {"installAllPipelines", installAllPipelines, nullptr},
};

int help_simulated_devices(int argc, char *argv[])
{
    if (optIsGiven(argc, argv, "-help"))
        simulatedDevicesList();
    return 0;
}

constexpr switchReader switch_readers[] = {
    helpOM2, PCL5Options,     startupOutputDrivers1, help_simulated_devices,
    XLhelp,  DBGtimingOption, DBGmemoryOption,
};

}  // namespace

const std::span<const mainModule> mainBase = base_modules;
const std::span<const mainModule> mainServices = service_modules;
const std::span<const switchReader> mainSwitchReaders = switch_readers;
