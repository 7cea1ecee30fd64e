// The records of the nodes.

#include "interpreter/runtime/nodes/node.h"

#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/records/list.h"

namespace {

STnode *nodes;

}  // namespace

int nodePrologue()
{
    nodes = nullptr;
    return 0;
}

STnode *nodeCreate(STnodeType *nodeType)
{
    DBGassert(!nodeTypeValidate(nodeType));
    auto *node = bitfieldNew<STnode>();
    if (!node)
        return nullptr;
    node->type = nodeType;
    node->name = nodeType->name;
    node->online = 1;
    node->status = NODE_STATUS_CREATED;
    node->statePreserved =
        nodeType->permanentResources && OMGetCurrentBool(OMSTATEPRESERVATION, OMSYSTEM);
    node->output = channelFirst();
    node->debug = channelFirst();
    listAppend(nodes, node);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeCreate: %s\n", node->name);
    return node;
}

int nodeDelete(STnode *node, int force)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeDelete: %s {%s} with force=%d\n", node->name,
             nodeGetStatusName(node), force);
    if (node->job)
        DBGwarn(DBGNODES, "nodeDelete: %s node has the wrong state to delete: job {%s}\n\n",
                node->name, node->job->name);
    bool node_found = listRemove(nodes, node);
    DBGassert(node_found);
    bitfieldFree(node);
    return 0;
}

int nodeDeleteAll()
{
    while (STnode *node = nodes) {
        nodes = node->next;
        bitfieldFree(node);
    }
    return 0;
}

int nodeValidate(const STnode *node)
{
    return node == nullptr;
}

STnode *nodeFindByStatus(int status)
{
    for (STnode *node = nodes; node; node = node->next)
        if (node->status == status)
            return node;
    return nullptr;
}

STnode *nodeFindActive()
{
    if (STnode *node = nodeFindByStatus(NODE_STATUS_RUNNING))
        return node;
    STnode *node = nodeFindByStatus(NODE_STATUS_INPUT_EOJ);
    return node && node->progress == NODE_PROGRESS_STARTED ? node : nullptr;
}

const char *nodeGetName(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    return node->name;
}

STjob *nodeGetJob(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    return node->job;
}

void *nodeGetGstate(const STnode *node)
{
    return node->gstate;
}

std::uintptr_t *nodeGetJobLink(STnode *node)
{
    return &node->jobLink;
}

int nodeGetStatePreservation(const STnode *node)
{
    return node->statePreserved;
}

void *nodeGetPjlContext(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    return node->pjlContext;
}

int nodeSetPjlContext(STnode *node, void *context)
{
    DBGassert(!nodeValidate(node));
    node->pjlContext = context;
    return 0;
}

void *nodeGetFontContext(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    return node->fontContext;
}

int nodeSetFontContext(STnode *node, void *context)
{
    DBGassert(!nodeValidate(node));
    node->fontContext = context;
    return 0;
}

void *nodeGetSharedState(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    return node->sharedState;
}

int nodeSetSharedState(STnode *node, void *state)
{
    DBGassert(!nodeValidate(node));
    node->sharedState = state;
    return 0;
}

int nodeSetChannels(STnode *node, IOchannel *input, IOchannel *output, IOchannel *qa,
                    IOchannel *debug)
{
    node->input = input;
    node->output = output;
    node->qa = qa;
    node->debug = debug;
    return 0;
}

void nodePrint(const char *message)
{
    DBGassert(message != nullptr);
    if (!(DBGmask(DBGNODES) & NODE_TRACE_CALLS))
        return;
    if (!nodes) {
        BIOSprintf("%s: nodePrint: no nodes\n", message);
        return;
    }
    BIOSprintf("%s: nodePrint:", message);
    for (STnode *node = nodes; node; node = node->next)
        BIOSprintf(" %s {%s}", node->name, nodeGetStatusName(node));
    BIOSprintf("\n");
}
