/*
 * Drives the interpreter's jobs by events. STPrologue() must come first: it clears the shared
 * stState, sets up the managers, creates the flusher and the sending node, and installs the
 * handlers. STARTUP then enters a loop around stDoNextJob() that lasts as long as jobs succeed, or
 * without end under OMFOREVER. What nodes report meanwhile reaches pipelineEventHandler(), which
 * settles the fate of the job and pushes the node's next event with stPush().
 */
#include "interpreter/runtime/nodes/state_manager.h"

#include <cstdio>
#include <cstring>

#include "interpreter/host/host.h"
#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/print_events.h"
#include "interpreter/runtime/nodes/state.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"

stateManager stState;

namespace {

// Keeps null out of the %s of the traces: an event may have no sender, and a node no name.
const char *label_of(const STnode *sender)
{
    if (!sender)
        return "<not node>";
    return sender->name ? sender->name : "<unknown>";
}

void tell_host_of_lacking_memory(const char *name)
{
    // A name of up to 39 characters fits whole: the 23 before it, the newline and the closing zero
    // make 64.
    char text[64];
    std::snprintf(text, sizeof text, "st: OUT_OF_MEMORY from %s\n", name);
    // Measured by strlen(), since snprintf() returns the uncut length, which may exceed the
    // buffer.
    host().JuxioWriteData(text, static_cast<std::int32_t>(std::strlen(text)));
}

// A job that can't be started is tried again and again when the interpreter runs forever, and
// dropped otherwise. In both cases the host is told once.
void do_all_jobs()
{
    int result = 0;
    do {
        // Only the first of several failures in a row is reported: results 2, 2, 2 give one
        // message, but 2, 0, 2 give two.
        int previous = result;
        result = stDoNextJob(stState.namePipeline);
        if (result == ST_NO_MEMORY && previous != ST_NO_MEMORY) {
            // With no requested job waiting, stDoNextJob() was to start one on the default
            // pipeline, so that name is given.
            const STjob *job = jobFirstRequested();
            tell_host_of_lacking_memory(job ? job->namePipeline : stState.namePipeline);
        }
    } while (result == 0 || stState.forever);
}

// Returns only when the loop ends, so the handling of STARTUP spans all its jobs. The pipeline's
// name must be in place before do_all_jobs(), which passes it on for each job.
void run_jobs()
{
    stState.forever = OMGetCurrentBool(OMFOREVER, OMSYSTEM);
    eventPostFrom(stState.node, ONLINE, nullptr, __FILE__, __LINE__);

    OMcountedString pipeline;
    OMGetCurrentString(OMPIPELINE, OMSYSTEM, pipeline, sizeof stState.namePipeline - 1);
    // The precision bounds what is read, as the text comes with a length; the size bounds what is
    // written, 32 characters and a zero.
    std::snprintf(stState.namePipeline, sizeof stState.namePipeline, "%.*s",
                  static_cast<int>(pipeline.text().size()), pipeline.text().data());
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "pipelineEventHandler: STARTUP starting %s\n",
             stState.namePipeline);

    do_all_jobs();
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "pipelineEventHandler: STARTUP done\n");
}

void request_job(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGSTATEMANAGER, ST_TRACE_JOBS, "pipelineEventHandler: job request %s %s [%u]\n",
             job->name, job->namePipeline, job->id);
    int error = jobRequest(job);
    DBGassert(!error);
}

// The job that waits for the node goes to the flusher instead.
void drop_failed_node(STnode *node)
{
    DBGwarn(DBGSTATEMANAGER, "pipelineEventHandler: failed to initialize %s\n", label_of(node));
    int event;
    void *detail;
    // The node has taken NODE_INITIALIZE, and the job's start still lies on its stack. It must
    // come off, or the node would find it after NODE_RETURN.
    stPopResponse(node, &event, &detail);
    DBGassert(event == NODE_START_JOB);
    auto *jobOld = static_cast<STjob *>(detail);
    // Comes before jobDelete(), because the flusher's request reads the old job's pipeline name
    // and input.
    stRequestFlusher(jobOld);
    jobDelete(jobOld);
    stPush(node, NODE_RETURN, nullptr);
}

// After NODE_EOJ_FLUSH the rest of the input goes to the flusher and the node is deinitialized.
// After other ends, a node that is still initialized gets its next event here.
void end_job(STnode *node, int event, STjob *job)
{
    DBGassert(!jobValidate(job));
    if (event == NODE_EOJ_FLUSH) {
        DBGwarn(DBGSTATEMANAGER, "pipelineEventHandler: %s: %s\n", STeventName(event),
                label_of(node));
        // Requested while the job can still give its input; nothing here reads the job after
        // pipelineEndJob().
        stRequestFlusher(job);
        pipelineEndJob(node->pipeline, job, event);
        int error = nodeDeinitialize(node, 0, 0);
        DBGassert(!error);
        return;
    }
    pipelineEndJob(node->pipeline, job, event);
    if (node->status != NODE_STATUS_INITIALIZED)
        return;

    // It was kept for the next job of its pipeline.
    int next;
    void *detail;
    // Runs other jobs before it answers, so pipelineEventHandler() can be entered again from here.
    stChooseNext(node, &next, &detail);
    stPush(node, next, detail);
}

// Returns 1 for an event that it has dealt with, and 0 for one that isn't its own. Where it pushes
// an event for the node, nodeSentEvent() has been called before.
int handle_pipeline_event(STnode *node, int event, void *detail)
{
    if (eventEndsJob(event)) {
        nodeSentEvent(node, event, detail);
        end_job(node, event, static_cast<STjob *>(detail));
        return 1;
    }
    switch (event) {
    case STARTUP:
        run_jobs();
        return 1;
    case SHUTDOWN:
        eventPostFrom(stState.node, OFFLINE, nullptr, __FILE__, __LINE__);
        // The loop of do_all_jobs() doesn't end while the flag is set, so it must be clear by now.
        DBGassert(!stState.forever);
        return 1;
    case NODE_JOB_REQUEST:
        request_job(static_cast<STjob *>(detail));
        return 1;
    // Nothing is pushed: the NODE_START_JOB for the node is already on its stack.
    case NODE_INITIALIZED:
        nodeSentEvent(node, event, detail);
        return 1;
    case NODE_INITIALIZED_FAILURE:
        tell_host_of_lacking_memory(node->name);
        nodeSentEvent(node, event, detail);
        drop_failed_node(node);
        return 1;
    case NODE_DEINITIALIZED:
        nodeSentEvent(node, event, detail);
        stPush(node, NODE_RETURN, nullptr);
        return 1;
    case NODE_DEINITIALIZED_FAILURE:
        DBGwarn(DBGSTATEMANAGER, "pipelineEventHandler: failed to deinitialize %s\n",
                label_of(node));
        DBGstop();
    case NODE_OUT_OF_MEMORY:
        stReportOutOfMemory(node, static_cast<STjob *>(detail));
        nodeSentEvent(node, event, detail);
        DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "pipelineEventHandler: %s %s\n",
                 STeventName(event), label_of(node));
        // The node learns that its request failed and decides itself how to end the job, for
        // instance with NODE_EOJ_FLUSH.
        stPush(node, NODE_FAILURE, nullptr);
        return 1;
    }
    return 0;
}

int pipelineEventHandler(STnode *sender, int event, void *detail)
{
    // STARTUP is still being handled while its jobs run, so events from their nodes are traced
    // with a depth of 2 or more.
    ++stState.handlerDepth;
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "pipelineEventHandler(%d): received %s from %s\n",
             stState.handlerDepth, STeventName(event), label_of(sender));
    int handled = handle_pipeline_event(sender, event, detail);
    if (handled)
        DBGprint(DBGSTATEMANAGER, ST_TRACE_HANDLED,
                 "pipelineEventHandler(%d): handled %s from %s\n", stState.handlerDepth,
                 STeventName(event), label_of(sender));
    --stState.handlerDepth;
    return handled;
}

int stStateEventHandler(STnode *, int event, void *)
{
    if (event != ST_RESTART && event != ST_RESET_NVRAM)
        return 0;
    DBGwarn(DBGSTATEMANAGER, "st: received %s \n", STeventName(event));
    // The stored options are reset before the restart, so that the new start doesn't find the old
    // ones.
    if (event == ST_RESET_NVRAM) {
        OMnvInvalidate();
        BIOSResetNVRAM();
    }
    BIOSRestart();
}

int stStartupEventHandler(STnode *, int event, void *)
{
    if (event != STARTUP)
        return 0;
    DBGprint(DBGSTATEMANAGER, ST_TRACE_PAGES, "stStartupEventHandler: received %s\n",
             STeventName(event));
    // DBGMEM_STATE_EXIT has an effect only together with DBGMEM_STATE, and ends the program after
    // the report.
    if (DBGmemoryMask() & DBGMEM_STATE) {
        BIOSprintf("State Manager: STARTUP 0\n");
        DBGreportMemory();
        if (DBGmemoryMask() & DBGMEM_STATE_EXIT)
            BIOSExit(0);
    }
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STARTED, "stStartupEventHandler: handled %s\n",
             STeventName(event));
    return 1;
}

// Stops at the first handler that can't be installed and returns its error.
int install_handlers()
{
    if (int error = eventInstallHandler(pipelineEventHandler, "pipeline"))
        return error;
    if (int error = eventInstallHandler(stStartupEventHandler, "state manager startup"))
        return error;
    if (int error = eventInstallHandler(STPrintHandleEvent, "print"))
        return error;
    return eventInstallLastHandler(stPrintDeleteHandler, "print delete");
}

}  // namespace

int STPrologue()
{
    stState = {};
    nodeTypePrologue();
    nodePrologue();
    pipelineTypePrologue();
    pipelinePrologue();
    jobPrologue();

    if (eventInstallHandler(stStateEventHandler, "state manager"))
        return -1;
    // Its node only sends events, so it has no task.
    stState.nodeType = nodeTypeCreate("StateManager", nullptr);
    if (!stState.nodeType)
        return -1;
    // The values are provisional: stRequestFlusher() assigns new ones with each request.
    stState.jobFlusher = jobCreate("unassigned", "FLUSHER");
    if (!stState.jobFlusher)
        return -1;
    // The same job serves one flush after another, so it has to outlast the end of each.
    jobSetPermanent(stState.jobFlusher, 1);
    stState.node = nodeCreate(stState.nodeType);
    if (!stState.node)
        return -1;
    // pipelineEventHandler() posts events from stState.node, so it is installed once that node
    // exists.
    return install_handlers() ? -1 : 0;
}

// Nodes are made from node types, so they are deleted before them. Clearing stState last leaves no
// pointers to the node and the flusher.
int STEpilogue()
{
    jobEpilogue();
    pipelineEpilogue();
    nodeDeleteAll();
    pipelineTypeEpilogue();
    nodeTypeDeleteAll();
    stState = {};
    return 0;
}

void stPush(STnode *node, int event, void *detail)
{
    // With NODE_START_JOB, `detail` must be a job and not null, as its name is read here.
    const char *label =
        event == NODE_START_JOB ? static_cast<STjob *>(detail)->name : label_of(node);
    DBGprint(DBGSTATEMANAGER, ST_TRACE_RESPONSES, "   (%d) pushing %s for %s\n",
             stState.handlerDepth, STeventName(event), label);
    stPushResponse(node, event, detail);
}

void stReportOutOfMemory(STnode *node, STjob *job)
{
    DBGassert(!nodeValidate(node));
    DBGassert(!jobValidate(job));
    // The mark lies in the job, so a second shortage in the same job is silent, while the next job
    // reports again.
    if (!job->outOfMemoryReported) {
        tell_host_of_lacking_memory(node->name);
        job->outOfMemoryReported = 1;
    }
    // Outside the test of the mark, so DBGMEM_FATAL also stops at a repeated shortage.
    if (DBGmemoryMask() & DBGMEM_FATAL)
        DBGstop();
}

STnode *stGetNode()
{
    return stState.node;
}

STjob *stRequestFlusher(STjob *job)
{
    DBGassert(!jobValidate(job));
    STjob *jobFlusher = stState.jobFlusher;
    DBGassert(!jobValidate(jobFlusher));
    // There is one flusher, so each request replaces what the last one assigned. It takes over the
    // job's input and the name of its pipeline.
    jobAssignRequest(jobFlusher, job->namePipeline, "FLUSHER", job->input, 0);
    int error = jobRequest(jobFlusher);
    DBGassert(!error);
    return jobFlusher;
}
