#include "interpreter/runtime/nodes/pipeline.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <span>
#include <utility>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/records/list.h"

namespace {

constexpr std::uint32_t trace_start = 0x2;
constexpr std::uint32_t trace_search = 0x4;
constexpr std::uint32_t trace_deletion = 0x8;
constexpr std::uint32_t trace_pipelines = 0x10;

STpipelineType *pipeline_types;
STpipeline *pipelines;

std::span<STnode *const> nodes_of(const STpipeline *pipeline)
{
    auto end = std::find(std::begin(pipeline->nodes), std::end(pipeline->nodes), nullptr);
    return {std::begin(pipeline->nodes), end};
}

bool all_nodes_are(const STpipeline *pipeline, int status)
{
    auto nodes = nodes_of(pipeline);
    return std::all_of(nodes.begin(), nodes.end(),
                       [status](const STnode *node) { return node->status == status; });
}

// Gets the node ready for deletion. False when it is still active, or sleeps and may not be woken.
bool let_node_go(STpipeline *pipeline, STnode *node, int force)
{
    switch (node->status) {
    case NODE_STATUS_CREATED:
    case NODE_STATUS_INITIALIZED_FAILURE:
    case NODE_STATUS_RETURNED:
        DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDelete: node: %s\n", node->name);
        return true;
    case NODE_STATUS_SLEEPING:
        if (!force)
            break;
        DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDeleteForced: node: %s\n", node->name);
        nodeDeinitialize(node, 0, force);
        nodeCallTask(node);
        return true;
    }

    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDelete: cannot delete all nodes of %s\n",
             pipeline->name);
    nodePrint("pipelineDelete: cannot delete a pipeline\n");
    if (node->status == NODE_STATUS_SLEEPING)
        pipeline->status = PIPELINE_CREATED;  // it stays for the next job
    else
        DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDelete: node %s has bad status {%s}\n",
                 node->name, nodeGetStatusName(node));
    return false;
}

}  // namespace

int pipelineTypePrologue()
{
    DBGprint(DBGPIPELINES, trace_start, "pipelineTypePrologue\n");
    pipeline_types = nullptr;
    return 0;
}

STpipelineType *pipelineTypeCreate(const char *name, STnodeType *const *nodeTypes)
{
    DBGassert(*nodeTypes);
    DBGassert(!*(nodeTypes + 1));
    DBGprint(DBGPIPELINES, trace_start, "pipelineCreate: %s %s\n", name, (*nodeTypes)->name);
    auto *pipelineType = bitfieldNew<STpipelineType>();
    if (!pipelineType)
        return nullptr;
    pipelineType->name = name;
    pipelineType->nodeTypes[0] = *nodeTypes;
    pipelineType->next = pipeline_types;
    pipeline_types = pipelineType;
    return pipelineType;
}

STpipelineType *pipelineTypeFindByName(const char *name)
{
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineTypeFindByName: %s\n", name);
    for (STpipelineType *pipelineType = pipeline_types; pipelineType;
         pipelineType = pipelineType->next)
        if (!std::strcmp(pipelineType->name, name))
            return pipelineType;
    return nullptr;
}

int pipelineTypeValidate(const STpipelineType *pipelineType)
{
    return pipelineType == nullptr;
}

int pipelineTypeEpilogue()
{
    DBGprint(DBGPIPELINES, trace_start, "pipelineTypeEpilogue\n");
    while (STpipelineType *pipelineType = pipeline_types) {
        pipeline_types = pipelineType->next;
        bitfieldFree(pipelineType);
    }
    return 0;
}

int pipelineInstall(STnodeType *nodeType)
{
    if (!nodeType)
        return 1;
    STnodeType *nodeTypes[] = {nodeType, nullptr};
    if (!pipelineTypeCreate(nodeType->name, nodeTypes))
        return 1;
    OMSetDefaultString(OMPIPELINE, OMSYSTEM, OMcountedString(nodeType->name));
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "installed %s\n", nodeType->name);
    return 0;
}

int pipelinePrologue()
{
    DBGprint(DBGPIPELINES, trace_start, "pipelinePrologue\n");
    pipelines = nullptr;
    return 0;
}

STpipeline *pipelineCreate(STpipelineType *pipelineType)
{
    DBGassert(!pipelineTypeValidate(pipelineType));
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineCreate: %s\n", pipelineType->name);
    if (pipelineFindByType(pipelineType)) {
        DBGwarn(DBGPIPELINES, "pipelineCreate: pipeline of type %s already exists\n",
                pipelineType->name);
        DBGstop();
    }
    auto *pipeline = bitfieldNew<STpipeline>();
    if (!pipeline)
        return nullptr;
    pipeline->type = pipelineType;
    pipeline->name = pipelineType->name;
    pipeline->status = PIPELINE_CREATING;
    if (pipelineCreateNodes(pipeline)) {
        bitfieldFree(pipeline);
        return nullptr;
    }
    pipeline->next = pipelines;
    pipelines = pipeline;
    return pipeline;
}

STpipeline *pipelineCreateByTypeName(const char *name)
{
    STpipelineType *pipelineType = pipelineTypeFindByName(name);
    return pipelineType ? pipelineCreate(pipelineType) : nullptr;
}

STpipeline *pipelineFindByType(const STpipelineType *pipelineType)
{
    DBGassert(!pipelineTypeValidate(pipelineType));
    DBGprint(DBGPIPELINES, trace_search, "pipelineFindByType: %s\n", pipelineType->name);
    for (STpipeline *pipeline = pipelines; pipeline; pipeline = pipeline->next)
        if (pipeline->type == pipelineType)
            return pipeline;
    return nullptr;
}

int pipelineValidate(const STpipeline *pipeline)
{
    return pipeline == nullptr;
}

STnode *pipelineFirstNode(const STpipeline *pipeline)
{
    DBGassert(!pipelineValidate(pipeline));
    return pipeline->nodes[0];
}

const char *pipelineStatusName(const STpipeline *pipeline)
{
    static constexpr const char *names[] = {"CREATING",      "CREATED",        "INITIALIZING",
                                            "INITIALIZED",   "DEINITIALIZING", "RUNNING",
                                            "OUT_OF_MEMORY", "DELETING",       "DELETED"};
    static char text[40];
    DBGassert(!pipelineValidate(pipeline));
    if (pipeline->status >= PIPELINE_CREATING && pipeline->status <= PIPELINE_DELETED)
        return names[pipeline->status - PIPELINE_CREATING];
    std::snprintf(text, sizeof text, "unknown pipeline status %d", pipeline->status);
    return text;
}

int pipelineCreateNodes(STpipeline *pipeline)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineCreateNodes: %s\n", pipeline->name);
    STpipelineType *pipelineType = pipeline->type;
    DBGassert(!pipelineTypeValidate(pipelineType));
    DBGassert(pipelineType->nodeTypes[0]);
    for (int i = 0; i < PIPELINE_MAXNODES && pipelineType->nodeTypes[i]; ++i) {
        if (STnode *node = pipeline->nodes[i]) {
            node->statePreserved = pipelineType->nodeTypes[0]->permanentResources &&
                                   OMGetCurrentBool(OMSTATEPRESERVATION, OMSYSTEM);
            continue;
        }
        pipeline->nodes[i] = nodeCreate(pipelineType->nodeTypes[i]);
        if (!pipeline->nodes[i]) {
            pipelineDeleteNodes(pipeline, 0);
            return 1;
        }
        pipeline->nodes[i]->pipeline = pipeline;
    }
    pipeline->status = PIPELINE_CREATED;
    return 0;
}

void pipelineDeleteNodes(STpipeline *pipeline, int force)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGprint(DBGPIPELINES, trace_deletion, "pipelineDeleteNodes: %s with force=%d\n",
             pipeline->name, force);
    for (STnode *&slot : pipeline->nodes) {
        STnode *node = std::exchange(slot, nullptr);
        if (!node)
            return;
        if (node->permanentNode)
            DBGprint(DBGPIPELINES, trace_deletion,
                     "pipelineDeleteNodes: %s: not deleting permanent node %s\n", pipeline->name,
                     node->name);
        else
            nodeDelete(node, force);
    }
}

void pipelineEvent(STpipeline *pipeline, STnode *, int event, void *)
{
    DBGassert(!pipelineValidate(pipeline));
    if (event == NODE_INITIALIZED || eventEndsJob(event)) {
        if (all_nodes_are(pipeline, NODE_STATUS_INITIALIZED))
            pipeline->status = PIPELINE_INITIALIZED;
        return;
    }
    switch (event) {
    case NODE_DEINITIALIZED:
        if (all_nodes_are(pipeline, NODE_STATUS_DEINITIALIZED))
            pipeline->status = PIPELINE_CREATED;
        return;
    case NODE_INITIALIZED_FAILURE:
    case NODE_DEINITIALIZED_FAILURE:
    case NODE_OUT_OF_MEMORY:
        return;
    }
    DBGwarn(DBGPIPELINES, "pipelineEvent: bad event %s\n", STeventName(event));
    DBGstop();
}

void pipelineClearNodesJob(STpipeline *pipeline, STjob *job)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGassert(!jobValidate(job));
    DBGprint(DBGPIPELINES, trace_search, "pipelineClearNodesJob: %s %s\n", job->name,
             job->namePipeline);
    for (STnode *node : nodes_of(pipeline)) {
        DBGassert(node->job == job);
        node->job = nullptr;
    }
}

int pipelineDeinitialize(STpipeline *pipeline, int keepPermanent, int force)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDeinitialize: %s with force=%d\n",
             pipeline->name, force);
    DBGassert(pipeline->nodes[0]);
    for (STnode *node : nodes_of(pipeline)) {
        int error = nodeDeinitialize(node, keepPermanent, force);
        DBGassert(!error);
    }
    pipeline->status = PIPELINE_DEINITIALIZING;
    return 0;
}

int pipelineEndJob(STpipeline *pipeline, STjob *job, int reason)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineEndJob: %s: %s %s\n", pipeline->name,
             job->name, job->namePipeline);
    int statePreserved = 0;
    for (STnode *node : nodes_of(pipeline)) {
        if (node->status != NODE_STATUS_INITIALIZED) {
            DBGprint(DBGPIPELINES, trace_pipelines, "pipelineEndJob: %s %s, but %s is not ready\n",
                     pipeline->name, job->name, node->name);
            return 0;
        }
        statePreserved |= node->statePreserved;
    }
    pipelineClearNodesJob(pipeline, job);
    jobEndRunning(job, reason);
    // Nodes that preserve their state go to sleep, others with permanent resources stay
    // initialized.
    return pipelineDeinitialize(pipeline, !statePreserved, 0);
}

int pipelineDelete(STpipeline *pipeline, int force)
{
    DBGassert(!pipelineValidate(pipeline));
    DBGprint(DBGPIPELINES, trace_pipelines, "pipelineDelete: %s with force=%d\n", pipeline->name,
             force);
    for (STnode *node : nodes_of(pipeline))
        if (!let_node_go(pipeline, node, force))
            return 0;
    bool pipeline_found = listRemove(pipelines, pipeline);
    DBGassert(pipeline_found);
    pipeline->status = PIPELINE_DELETING;
    pipelineDeleteNodes(pipeline, force);
    pipeline->status = PIPELINE_DELETED;
    bitfieldFree(pipeline);
    return 1;
}

void pipelinePurgeSleeping()
{
    DBGprint(DBGPIPELINES, trace_start, "pipelinePurgeSleeping:\n");
    for (STpipeline *pipeline = pipelines, *next; pipeline; pipeline = next) {
        next = pipeline->next;
        if (pipeline->status == PIPELINE_DEINITIALIZING ||
            pipeline->nodes[0]->status == NODE_STATUS_SLEEPING)
            pipelineDelete(pipeline, 1);
    }
}

int pipelineEpilogue()
{
    DBGprint(DBGPIPELINES, trace_start, "pipelineEpilogue:\n");
    for (STpipeline *pipeline = pipelines, *next; pipeline; pipeline = next) {
        next = pipeline->next;
        pipelineDelete(pipeline, 1);
    }
    pipelines = nullptr;
    return 0;
}
