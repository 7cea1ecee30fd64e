#include "interpreter/main/application/appl.h"

#include "interpreter/host/host.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"

namespace {

// Levels of the trace mask of DBGAPPLICATION.
constexpr std::uint32_t trace_totals = 0x10;
constexpr std::uint32_t trace_events = 0x40;
constexpr std::uint32_t trace_data = 0x80;

// The state of an application without hooks.
struct applVoid {
    std::uint32_t inputTimeout;
    int available;  // bytes at `data`
    const std::uint8_t *data;
};

int appl_initialize(STnode *, void **state)
{
    *state = bitfieldNew<applVoid>();
    return *state ? NODE_INITIALIZED : NODE_INITIALIZED_FAILURE;
}

int appl_deinitialize(STnode *, void *state)
{
    bitfieldFree(state);
    return NODE_DEINITIALIZED;
}

int appl_abort(STnode *, void *)
{
    return NODE_EOJ_ABORTED;
}

int appl_terminate(STnode *, void *)
{
    return NODE_EOJ_TERMINATED;
}

int appl_purge(STnode *, void *)
{
    return NODE_PURGED_FAILURE;
}

int appl_start_job(STnode *, void *state, STjob *job)
{
    static_cast<applVoid *>(state)->inputTimeout = jobGetInputTimeout(job);
    return 0;
}

int appl_end_job(STnode *node, void *, STjob *, int event)
{
    DBGassert(event < 0);
    int taken = outputNonBlocking(node, nullptr, event);
    DBGassert(taken == 0 || taken == NODE_CONSUME_RESET);
    int error = inputConsume(node, NODE_CONSUME_RESET);
    DBGassert(!error);
    return event;
}

int applInput(STnode *node, void *state)
{
    auto *appl = static_cast<applVoid *>(state);
    DBGprint(DBGAPPLICATION, trace_data, "applInput: %s: inputBlocking\n", node->name);
    appl->available = inputBlocking(node, &appl->data, appl->inputTimeout);
    DBGprint(DBGAPPLICATION, trace_data, "applInput: %s: inputBlocking: %s\n", node->name,
             nodeEventString(appl->available));
    return appl->available;
}

int applOutput(STnode *node, void *state)
{
    auto *appl = static_cast<applVoid *>(state);
    DBGprint(DBGAPPLICATION, trace_data, "applOutput: %s: outputBlocking: %d\n", node->name,
             appl->available);
    int taken = host().INFwrite(appl->data, appl->available);
    DBGprint(DBGAPPLICATION, trace_data, "applOutput: %s: outputBlocking: %s\n", node->name,
             nodeEventString(taken));

    // Nobody is there to take the data, so the flusher gets it.
    if (taken == 0)
        return NODE_EOJ_FLUSH;
    DBGprint(DBGAPPLICATION, trace_data, "applOutput: %s: inputConsume %d\n", node->name, taken);
    inputConsume(node, taken);
    // A host that takes only a part wants no more of the job.
    if (taken > 0 && taken < appl->available)
        return NODE_EOJ_UEL;
    DBGprint(DBGAPPLICATION, trace_totals, "applOutput: %s: total %u\n", node->name,
             node->bytesConsumed);
    return taken;
}

struct application {
    STnode *node;
    STapplicationHooks hooks;  // all but `run` and `transform` are there
    void *state;
};

template <class Hook>
void set_default(Hook &hook, Hook usual)
{
    if (!hook)
        hook = usual;
}

// `run` stands alone. Without it, `input`, `transform` and `output` come together or not at all.
void check_hooks(const STapplicationHooks &hooks)
{
    auto input = hooks.input;
    auto transform = hooks.transform;
    auto output = hooks.output;
    if (hooks.run) {
        DBGassert(!input);
        DBGassert(!transform);
        DBGassert(!output);
    } else if (input) {
        DBGassert(transform);
        DBGassert(output);
    } else {
        DBGassert(!transform && !output);
    }
}

application application_of(STnode *node)
{
    application appl{node, nodeTypeGetHooks(node), nullptr};
    STapplicationHooks &hooks = appl.hooks;
    check_hooks(hooks);
    set_default(hooks.initialize, appl_initialize);
    set_default(hooks.deinitialize, appl_deinitialize);
    set_default(hooks.abort, appl_abort);
    set_default(hooks.terminate, appl_terminate);
    set_default(hooks.purge, appl_purge);
    set_default(hooks.startJob, appl_start_job);
    set_default(hooks.endJob, appl_end_job);
    set_default(hooks.input, applInput);
    set_default(hooks.output, applOutput);
    return appl;
}

// Abort, terminate and purge mean the same with and without input; other events are a fault.
int appl_stop(application &appl, int event)
{
    DBGassert(appl.state != nullptr);
    switch (event) {
    case NODE_ABORT:
        return appl.hooks.abort(appl.node, appl.state);
    case NODE_TERMINATE:
        return appl.hooks.terminate(appl.node, appl.state);
    case NODE_PURGE:
        return appl.hooks.purge(appl.node, appl.state);
    }
    DBGstop();
}

int appl_offline(application &appl)
{
    int event;
    void *detail;
    STRespond(appl.node, &event, &detail);
    return event == NODE_RESUME ? NODE_RUN : appl_stop(appl, event);
}

// Copies input to output until an event ends the job. NODE_RUN when the input went offline.
int applOnline(application &appl)
{
    int result;
    do {
        result = appl.hooks.input(appl.node, appl.state);
        DBGprint(DBGAPPLICATION, trace_data, "applOnline: %s: applInput: %s\n", appl.node->name,
                 nodeEventString(result));
        if (result >= 0 && appl.hooks.transform)
            result = appl.hooks.transform(appl.node, appl.state);
        if (result >= 0)
            result = appl.hooks.output(appl.node, appl.state);
        DBGprint(DBGAPPLICATION, trace_data, "applOnline: %s: applTransform: %s\n", appl.node->name,
                 nodeEventString(result));
    } while (result >= 0);
    DBGprint(DBGAPPLICATION, trace_events, "applOnline: %s: %s\n", appl.node->name,
             STeventName(result));
    DBGprint(DBGAPPLICATION, trace_events, "applRun: from applOnline  %s\n", STeventName(result));
    return result == NODE_INPUT_OFFLINE ? NODE_RUN : result;
}

int applRun(application &appl)
{
    int result;
    do
        result = inputOnline(appl.node) ? applOnline(appl) : appl_offline(appl);
    while (result == NODE_RUN);
    return result;
}

int appl_run_job(application &appl, STjob *job)
{
    DBGassert(appl.state != nullptr);
    DBGassert(!jobValidate(job));
    int result = appl.hooks.startJob(appl.node, appl.state, job);
    if (result == 0 || result == NODE_RUN)
        result = appl.hooks.run ? appl.hooks.run(appl.node, appl.state, job) : applRun(appl);
    DBGprint(DBGAPPLICATION, trace_events, "ApplStart: from applRun %s\n", STeventName(result));
    return appl.hooks.endJob(appl.node, appl.state, job, nodeEndOfJob(result));
}

// The sniffer never chooses an application: only PJL's ENTER LANGUAGE does.
int appl_sniff(const char *, int, const char **)
{
    return SNIFF_FAILURE;
}

int ApplStart(STnode *node)
{
    application appl = application_of(node);
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        DBGprint(DBGAPPLICATION, trace_events, "ApplStart: %s: received %s\n", node->name,
                 STeventName(event));
        int answer;
        switch (event) {
        case NODE_INITIALIZE:
            answer = appl.hooks.initialize(node, &appl.state);
            detail = nullptr;
            break;
        case NODE_DEINITIALIZE:
            answer = appl.hooks.deinitialize(node, appl.state);
            appl.state = nullptr;
            detail = nullptr;
            break;
        case NODE_START_JOB:
            answer = appl_run_job(appl, static_cast<STjob *>(detail));
            break;
        case NODE_RETURN:
            if (appl.state)
                appl.hooks.deinitialize(node, appl.state);
            return 0;
        default:
            answer = appl_stop(appl, event);
            detail = nullptr;
        }
        DBGprint(DBGAPPLICATION, trace_events, "ApplStart: %s: sending %s\n", node->name,
                 STeventName(answer));
        int error = nodeSendControl(node, answer, detail);
        DBGassert(!error);
    }
}

}  // namespace

int installAppl()
{
    STnodeType *nodeType =
        nodeTypeCreate("BRIVAN", ApplStart, nullptr, appl_sniff,
                       {.stackSize = NODE_USUAL_STACK_SIZE, .priority = NODE_LANGUAGE_PRIORITY});
    if (!nodeType)
        DBGwarn(DBG, "installAppl: cannot create appl nodeType\n");
    return pipelineInstall(nodeType);
}
