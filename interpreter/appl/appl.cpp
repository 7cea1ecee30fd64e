/*
 * Runs an application as a node: ApplStart() waits for events, calls the matching hook and sends
 * its result back as the answer. A job passes through startJob, then either the application's own
 * `run` or a loop of input, transform and output, and at last endJob. Within that loop a result of
 * 0 or more means to go on, and a negative one is an event that ends it. Hooks that the node type
 * lacks are replaced by the defaults here, which copy the input to the host unchanged. The state
 * made by initialize is handed to the later hooks until deinitialize.
 */
#include "interpreter/appl/appl.h"

#include "interpreter/dbg/dbg.h"
#include "interpreter/host/host.h"
#include "interpreter/pm/block_allocator.h"
#include "interpreter/st/job.h"
#include "interpreter/st/node.h"
#include "interpreter/st/node_io.h"
#include "interpreter/st/pipeline.h"

namespace {

constexpr std::uint32_t traceTotals = 0x10;
constexpr std::uint32_t traceEvents = 0x40;
constexpr std::uint32_t traceData = 0x80;

// The state of an application without hooks.
struct applVoid {
    std::uint32_t inputTimeout;
    // Negative when applInput() got an event instead of data.
    int available;  // bytes at `data`
    const std::uint8_t *data;
};

int applInitialize(STnode *, void **state)
{
    *state = bitfieldNew<applVoid>();
    return *state ? NODE_INITIALIZED : NODE_INITIALIZED_FAILURE;
}

// Also the default for an application with its own initialize, whose state must then come from the
// same allocator as bitfieldNew().
int applDeinitialize(STnode *, void *state)
{
    bitfieldFree(state);
    return NODE_DEINITIALIZED;
}

int applAbort(STnode *, void *)
{
    return NODE_EOJ_ABORTED;
}

int applTerminate(STnode *, void *)
{
    return NODE_EOJ_TERMINATED;
}

int applPurge(STnode *, void *)
{
    return NODE_PURGED_FAILURE;
}

// Like applInput() and applOutput(), this takes the state for an applVoid. An application that
// makes another state in initialize needs its own hooks in their place.
int applStartJob(STnode *, void *state, STjob *job)
{
    static_cast<applVoid *>(state)->inputTimeout = jobGetInputTimeout(job);
    return 0;
}

// Passes the ending on to the output without data, then resets the input. The event is returned
// unchanged, as it becomes the node's answer to the job.
int applEndJob(STnode *node, void *, STjob *, int event)
{
    DBGassert(event < 0);
    int taken = outputNonBlocking(node, nullptr, event);
    DBGassert(taken == 0 || taken == NODE_CONSUME_RESET);
    int error = inputConsume(node, NODE_CONSUME_RESET);
    DBGassert(!error);
    return event;
}

// Consumes nothing: the bytes stay in the input until applOutput() knows how many the host took.
int applInput(STnode *node, void *state)
{
    auto *appl = static_cast<applVoid *>(state);
    appl->available = inputBlocking(node, &appl->data, appl->inputTimeout);
    DBGprint(DBGAPPLICATION, traceData, "applInput: %s: inputBlocking: %s\n", node->name,
             nodeEventString(appl->available));
    return appl->available;
}

int applOutput(STnode *node, void *state)
{
    auto *appl = static_cast<applVoid *>(state);
    int taken = host().INFwrite(appl->data, appl->available);
    DBGprint(DBGAPPLICATION, traceData, "applOutput: %s: outputBlocking: %s\n", node->name,
             nodeEventString(taken));

    // Nobody is there to take the data, so the flusher gets it.
    if (taken == 0)
        return NODE_EOJ_FLUSH;
    inputConsume(node, taken);
    // A host that takes only part ends the job: of 512 bytes with 200 taken, 200 are consumed and
    // the result is NODE_EOJ_UEL. Had it taken all 512, the loop would read on.
    if (taken > 0 && taken < appl->available)
        return NODE_EOJ_UEL;
    DBGprint(DBGAPPLICATION, traceTotals, "applOutput: %s: total %u\n", node->name,
             node->bytesConsumed);
    return taken;
}

struct application {
    STnode *node;
    STapplicationHooks hooks;  // all but `run` and `transform` are there
    void *state;
};

template <class Hook>
void setDefault(Hook &hook, Hook usual)
{
    if (!hook)
        hook = usual;
}

application applicationOf(STnode *node)
{
    application appl{node, nodeTypeGetHooks(node), nullptr};
    // These names bind by position to the members of STapplicationHooks, so their order must be
    // the same. A swap of abort, terminate and purge would still compile, since the three are
    // called alike.
    auto &[initialize, deinitialize, abort, terminate, purge, startJob, run, endJob, input,
           transform, output] = appl.hooks;
    // An application brings `run` alone, or input, transform and output together, or none of the
    // four. This is checked before the defaults go in, because afterwards input and output are
    // always set.
    if (run) {
        DBGassert(!input);
        DBGassert(!transform);
        DBGassert(!output);
    } else if (input) {
        DBGassert(transform);
        DBGassert(output);
    } else {
        DBGassert(!transform && !output);
    }
    setDefault(initialize, applInitialize);
    setDefault(deinitialize, applDeinitialize);
    setDefault(abort, applAbort);
    setDefault(terminate, applTerminate);
    setDefault(purge, applPurge);
    setDefault(startJob, applStartJob);
    setDefault(endJob, applEndJob);
    setDefault(input, applInput);
    setDefault(output, applOutput);
    return appl;
}

// Abort, terminate and purge mean the same with and without input; other events are a fault.
int applStop(application &appl, int event)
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

// Waits for an event while the input is offline. NODE_RESUME makes applRun() look at the input
// again; abort, terminate and purge end the job with the answer of their hook.
int applOffline(application &appl)
{
    int event;
    void *detail;
    STRespond(appl.node, &event, &detail);
    return event == NODE_RESUME ? NODE_RUN : applStop(appl, event);
}

int applOnline(application &appl)
{
    int result;
    do {
        result = appl.hooks.input(appl.node, appl.state);
        // A negative result skips the steps after it, so an event from the input is never
        // transformed or written.
        if (result >= 0 && appl.hooks.transform)
            result = appl.hooks.transform(appl.node, appl.state);
        if (result >= 0)
            result = appl.hooks.output(appl.node, appl.state);
    } while (result >= 0);
    DBGprint(DBGAPPLICATION, traceEvents, "applOnline: %s: %s\n", appl.node->name,
             STeventName(result));
    // Going offline doesn't end the job: NODE_RUN sends applRun() round again, to wait in
    // applOffline().
    return result == NODE_INPUT_OFFLINE ? NODE_RUN : result;
}

int applRun(application &appl)
{
    int result;
    do
        result = inputOnline(appl.node) ? applOnline(appl) : applOffline(appl);
    while (result == NODE_RUN);
    return result;
}

int applRunJob(application &appl, STjob *job)
{
    DBGassert(appl.state != nullptr);
    DBGassert(!jobValidate(job));
    int result = appl.hooks.startJob(appl.node, appl.state, job);
    // Another result from startJob means that the job doesn't run, but endJob is still called with
    // it.
    if (result == 0 || result == NODE_RUN)
        result = appl.hooks.run ? appl.hooks.run(appl.node, appl.state, job) : applRun(appl);
    DBGprint(DBGAPPLICATION, traceEvents, "ApplStart: from applRun %s\n", STeventName(result));
    return appl.hooks.endJob(appl.node, appl.state, job, nodeEndOfJob(result));
}

// Data is never taken for an application's: PJL names it.
int applSniff(const char *, int, const char **)
{
    return SNIFF_FAILURE;
}

}  // namespace

int installAppl()
{
    STnodeType *nodeType = nodeTypeCreate("BRIVAN", ApplStart, nullptr, applSniff, 1, 0, 18000, 23);
    if (!nodeType && DBGenabled(DBG))
        BIOSprintf("installAppl: cannot create appl nodeType\n");
    return pipelineInstall(nodeType);
}

// Serves the node until NODE_RETURN, the one event that gets no answer. `appl` lives as long as
// this call, so the state carries over from job to job.
int ApplStart(STnode *node)
{
    application appl = applicationOf(node);
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        DBGprint(DBGAPPLICATION, traceEvents, "ApplStart: %s: received %s\n", node->name,
                 STeventName(event));
        int answer;
        switch (event) {
        case NODE_INITIALIZE:
            answer = appl.hooks.initialize(node, &appl.state);
            detail = nullptr;
            break;
        case NODE_DEINITIALIZE:
            answer = appl.hooks.deinitialize(node, appl.state);
            // Cleared so that NODE_RETURN doesn't release the state a second time.
            appl.state = nullptr;
            detail = nullptr;
            break;
        case NODE_START_JOB:
            // `detail` is kept here, so the answer carries the job back to the sender. The other
            // answers carry nothing.
            answer = applRunJob(appl, static_cast<STjob *>(detail));
            break;
        case NODE_RETURN:
            // The state is still there when no NODE_DEINITIALIZE came before.
            if (appl.state)
                appl.hooks.deinitialize(node, appl.state);
            return 0;
        default:
            answer = applStop(appl, event);
            detail = nullptr;
        }
        DBGprint(DBGAPPLICATION, traceEvents, "ApplStart: %s: sending %s\n", node->name,
                 STeventName(answer));
        int error = nodeSendControl(node, answer, detail);
        DBGassert(!error);
    }
}
