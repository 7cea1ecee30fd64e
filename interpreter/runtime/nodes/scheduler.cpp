// How events pass between the state manager and the tasks of the nodes.

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/trace.h"

namespace {

struct response {
    int event;
    void *detail;
};

response responses[MAXRESPDEPTH];
int resp_depth;

// The status that a node's own event leads to, or 0 when it stays as it is. `valid` tells whether
// the event fits the present status.
int status_after(const STnode *node, int event, const void *detail, bool *valid)
{
    int status = node->status;
    *valid = true;
    switch (event) {
    case NODE_INITIALIZED:
        *valid = status == NODE_STATUS_INITIALIZING || status == NODE_STATUS_SLEEPING;
        return NODE_STATUS_INITIALIZED;
    case NODE_INITIALIZED_FAILURE:
        *valid = status == NODE_STATUS_CREATED || status == NODE_STATUS_INITIALIZING;
        return NODE_STATUS_INITIALIZED_FAILURE;
    case NODE_DEINITIALIZED:
        *valid = status == NODE_STATUS_INITIALIZED || status == NODE_STATUS_DEINITIALIZING;
        // The detail is nodeDeinitialize()'s `force`, which the node sent back.
        return node->statePreserved && STnumberIn(detail) != 1 ? NODE_STATUS_SLEEPING
                                                               : NODE_STATUS_CREATED;
    case NODE_DEINITIALIZED_FAILURE:
        *valid = status == NODE_STATUS_DEINITIALIZING;
        return NODE_STATUS_CREATED;
    case NODE_OUT_OF_MEMORY:
        *valid = status == NODE_STATUS_INITIALIZED || status == NODE_STATUS_RUNNING ||
                 status == NODE_STATUS_INPUT_EOJ;
        return 0;
    case NODE_PURGED_SUCCESS:
    case NODE_PURGED_FAILURE:
        *valid = status == NODE_STATUS_RUNNING;
        return 0;
    }
    if (!eventEndsJob(event)) {
        DBGwarn(DBG, "nodeSentEvent: unknown %s from node: %s {%s}\n", STeventName(event),
                node->name, nodeGetStatusName(node));
        DBGstop();
    }
    *valid = status == NODE_STATUS_OUTPUT_EOJ || status == NODE_STATUS_SENT_CONTROL_EOJ;
    return NODE_STATUS_INITIALIZED;
}

void nodeReceivingEvent(STnode *node, int event, void *detail)
{
    DBGprint(DBGNODES, NODE_TRACE_EVENTS, "nodeReceivingEvent: %s to node: %s {%s}\n",
             STeventName(event), node->name, nodeGetStatusName(node));
    if (event != NODE_START_JOB)
        return;

    auto *job = static_cast<STjob *>(detail);
    DBGassert(!jobValidate(job));
    nodeSetChannels(node, job->input, job->output, job->qa, job->debug);
    int error = nodeChangeStatus(node, NODE_STATUS_RUNNING);
    DBGassert(!error);
    node->job = job;
    error = jobRun(job, node->pipeline);
    DBGassert(!error);
}

}  // namespace

void stPushResponse(STnode *, int event, void *detail)
{
    DBGassert(resp_depth < MAXRESPDEPTH);
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STACK, "    pushing %s (%p) [%d]\n", STeventName(event),
             detail, resp_depth);
    responses[resp_depth++] = {event, detail};
}

void stPopResponse(STnode *, int *event, void **detail)
{
    DBGassert(resp_depth > 0);
    --resp_depth;
    *event = responses[resp_depth].event;
    *detail = responses[resp_depth].detail;
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STACK, "    popping %s (%p) [%d]\n", STeventName(*event),
             *detail, resp_depth);
}

int STRespond(STnode *node, int *pevent, void **pdetail)
{
    DBGassert(!nodeValidate(node));
    DBGassert(pevent);
    DBGassert(pdetail);
    stPopResponse(node, pevent, pdetail);
    nodeReceivingEvent(node, *pevent, *pdetail);
    DBGprint(DBGSTATEMANAGER, ST_TRACE_RESPONSES, "STRespond: sending %s (%p) to %s {%s}\n",
             STeventName(*pevent), *pdetail, node->name, nodeGetStatusName(node));
    if (*pevent == NODE_EOJ_ABORTED)
        node->progress = NODE_PROGRESS_ABORTED;
    else if (*pevent == NODE_EOJ_TERMINATED)
        node->progress = NODE_PROGRESS_TERMINATED;
    else if (*pevent == NODE_START_JOB)
        node->progress = NODE_PROGRESS_STARTED;
    nodeSetOnline(node, 1);
    return 0;
}

int nodeSendControl(STnode *node, int event, void *detail)
{
    if (int refused = nodeValidateSendControl(node, event))
        return refused;
    if (event == NODE_OUT_OF_MEMORY)
        node->progress = NODE_PROGRESS_OUT_OF_MEMORY;
    // These two leave the status alone: they end the job only of a node whose output has ended.
    if (eventEndsJob(event) && event != NODE_EOJ_TIMEDOUT && event != NODE_EOJ_TERMINATED) {
        node->progress = NODE_PROGRESS_ENDED;
        int error = nodeChangeStatus(node, NODE_STATUS_SENT_CONTROL_EOJ);
        DBGassert(!error);
    }
    eventPostFrom(node, event, detail, __FILE__, __LINE__);
    return 0;
}

int nodeServe(STnode *node, int (*answer)(STnode *node, int event, void *detail))
{
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        DBGprint(DBGNODES, NODE_TRACE_EVENTS, "%s: received %s\n", node->name, STeventName(event));
        if (event == NODE_RETURN)
            return 0;
        int reply = answer(node, event, detail);
        DBGprint(DBGNODES, NODE_TRACE_EVENTS, "%s: sending %s (%p)\n", node->name,
                 STeventName(reply), detail);
        int error = nodeSendControl(node, reply, detail);
        DBGassert(!error);
    }
}

int nodeUsualAnswer(const STnode *node, int event)
{
    switch (event) {
    case NODE_INITIALIZE:
        return NODE_INITIALIZED;
    case NODE_DEINITIALIZE:
        return NODE_DEINITIALIZED;
    case NODE_ABORT:
        return NODE_ABORTED;
    case NODE_TERMINATE:
        return NODE_TERMINATED;
    case NODE_PURGE:
        return NODE_PURGED_FAILURE;
    }
    BIOSprintf("%s: unknown event: %s\n", node->name, STeventName(event));
    DBGstop();
}

int nodeOffline(STnode *node)
{
    int event;
    void *detail;
    STRespond(node, &event, &detail);
    DBGprint(DBGNODES, NODE_TRACE_EVENTS, "nodeOffline: %s received %s\n", node->name,
             STeventName(event));
    switch (event) {
    case NODE_RESUME:
        return NODE_RUN;
    case NODE_ABORT:
        return NODE_EOJ_ABORTED;
    case NODE_TERMINATE:
        return NODE_EOJ_TERMINATED;
    case NODE_PURGE: {
        int error = nodeSendControl(node, NODE_PURGED_FAILURE, detail);
        DBGassert(!error);
        return NODE_RUN;
    }
    }
    DBGstop();
}

int nodeSentEvent(STnode *node, int event, void *detail)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODES, NODE_TRACE_EVENTS, "nodeSentEvent: %s from node: %s {%s}\n",
             STeventName(event), node->name, nodeGetStatusName(node));
    bool valid;
    int status = status_after(node, event, detail, &valid);
    if (!valid) {
        DBGwarn(DBG, "nodeSentEvent: %s from node with bad status: %s {%s}\n", STeventName(event),
                node->name, nodeGetStatusName(node));
        return 0;
    }
    if (status) {
        int error = nodeChangeStatus(node, status);
        DBGassert(!error);
    }
    if (node->pipeline)
        pipelineEvent(node->pipeline, node, event, detail);
    return 0;
}

int nodeCallTask(STnode *node)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODES, NODE_TRACE_CALLS, "nodeCallTask: calling: %s\n", node->name);
    int result = node->type->task(node);
    DBGprint(DBGNODES, NODE_TRACE_CALLS, "nodeCallTask: called : %s\n", node->name);
    return result;
}

int nodeInitialize(STnode *node)
{
    int error = nodeChangeStatus(node, NODE_STATUS_INITIALIZING);
    DBGassert(!error);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeInitialize: calling %s\n", node->name);
    nodeCallTask(node);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeInitialize: called  %s\n", node->name);
    if (node->status != NODE_STATUS_SLEEPING) {
        error = nodeChangeStatus(node, NODE_STATUS_RETURNED);
        DBGassert(!error);
    }
    return 0;
}

int nodeDeinitialize(STnode *node, int keepPermanent, int force)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODES, NODE_TRACE_CALLS, "nodeDeinitialize: attempt to deinit %s\n", node->name);
    int status = node->status;
    if (status == NODE_STATUS_DELETED) {
        DBGwarn(DBG, "nodeDeinitialize: %s already deleted (error)\n", node->name);
        DBGstop();
    }
    if (status == NODE_STATUS_CREATED || status == NODE_STATUS_INITIALIZED_FAILURE ||
        (status == NODE_STATUS_SLEEPING && !force)) {
        DBGprint(DBGNODES, NODE_TRACE_CALLS,
                 "nodeDeinitialize: %s already at the CREATED / SLEEPING or INITIALIZED_FAILURE "
                 "state (OK)\n",
                 node->name);
        return 0;
    }
    if (status == NODE_STATUS_DEINITIALIZING) {
        DBGprint(DBGNODES, NODE_TRACE_CALLS,
                 "nodeDeinitialize: %s already deinitialize requested (OK)\n", node->name);
        return 0;
    }
    if (keepPermanent && (node->permanentNode || node->type->permanentResources)) {
        DBGprint(DBGNODES, NODE_TRACE_CALLS,
                 "nodeDeinitialize: not deinitializing, saving permanent %s %s \n",
                 node->permanentNode ? "node" : "resources", node->name);
        return 0;
    }

    int error = nodeChangeStatus(node, NODE_STATUS_DEINITIALIZING, force);
    DBGassert(!error);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeDeinitialize: %s to node: %s\n",
             STeventName(NODE_DEINITIALIZE), node->name);
    DBGprint(DBGNODES, NODE_TRACE_EVENTS, "   pushing %s for %s\n", STeventName(NODE_DEINITIALIZE),
             node->name);
    stPushResponse(node, NODE_DEINITIALIZE, STdetailOf(force));
    return 0;
}
