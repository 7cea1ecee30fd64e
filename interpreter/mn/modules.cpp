#include "interpreter/mn/modules.h"

#include <type_traits>

#include "interpreter/appl/appl.h"
#include "interpreter/bands/buffer_manager.h"
#include "interpreter/cmpr/compressor.h"
#include "interpreter/dbg/dbg.h"
#include "interpreter/event/event.h"
#include "interpreter/fs/fs.h"
#include "interpreter/fsi/fsi.h"
#include "interpreter/io/channel.h"
#include "interpreter/mn/switches.h"
#include "interpreter/od/od.h"
#include "interpreter/om/option_manager.h"
#include "interpreter/pjl/pjl.h"
#include "interpreter/pm/memory_space.h"
#include "interpreter/qman/page_queue.h"
#include "interpreter/sn/flusher.h"
#include "interpreter/sn/sniffer.h"
#include "interpreter/st/node.h"
#include "interpreter/st/state_manager.h"

namespace {

// Calls a module's function, whether it has a result or not.
template <auto function, auto... arguments>
int call()
{
    if constexpr (std::is_void_v<decltype(function(arguments...))>) {
        function(arguments...);
        return 0;
    } else {
        return function(arguments...);
    }
}

constexpr mainModule floorModules[] = {
    {"PMProlog", call<PMProlog>, call<PMEpilog>},
    {"BuffMgrProlog", call<BuffMgrProlog>, call<BuffMgrEpilog>},
    {"OMPrologue", call<OMPrologue, 1>, call<OMEpilogue>},
};

// The node that sends the engine's events.
int mnEventInit()
{
    STnodeType *nodeType = nodeTypeCreate("engine", nullptr, nullptr, nullptr, 0, 0, 0, 0);
    return !nodeType || !nodeCreate(nodeType);
}

// The sniffer asks the languages in this order. It comes last, so that jobs begin with it.
constexpr struct {
    const char *name;
    int (*install)();
} pipelines[] = {
    {"flusher", flusherInstall},
    {"PJL", PJLInstall},
    {"Appl", installAppl},
    {"sniffer", installsniffer},
};

int installAllPipelines()
{
    for (const auto &pipeline : pipelines)
        if (int error = pipeline.install()) {
            if (DBGenabled(DBG))
                BIOSprintf("installAllPipelines: cannot install%s\n", pipeline.name);
            return error;
        }
    return 0;
}

constexpr mainModule serviceModules[] = {
    {"FSIprologue", call<FSIprologue>, call<FSIepilogue>},
    {"PJLProlog", call<PJLFSProlog>, call<PJLFSEpilog, 0>},
    {"FSProlog", call<FSProlog>, call<FSEpilog>},
    {"installAllDrivers", call<installAllDrivers>, call<uninstallAllDrivers>},
    {"eventPrologue", call<eventHandlerPrologue>, call<eventHandlerEpilogue>},
    {"QMinit", call<QMinit>, call<QMepilogue>},
    {"cmprprolog", call<cmprprolog>, call<cmprepilog>},
    {"installAllChannels", call<installAllChannels>, call<removeAllChannels>},
    {"STPrologue", call<STPrologue>, call<STEpilogue>},
    {"mnEventInit", mnEventInit, nullptr},
    {"installAllPipelines", installAllPipelines, nullptr},
};

int helpSimulatedDevices(int argc, char *argv[])
{
    if (hasSwitch(argc, argv, "-help"))
        simulatedDevicesList();
    return 0;
}

constexpr switchReader switchReaders[] = {
    helpOM2, startupOutputDrivers1, helpSimulatedDevices, DBGtimingOption, DBGmemoryOption,
};

}  // namespace

const std::span<const mainModule> mainFloor = floorModules;
const std::span<const mainModule> mainServices = serviceModules;
const std::span<const switchReader> mainSwitchReaders = switchReaders;
