// The kinds of nodes that the languages and services have installed.

#include <cstring>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/records/list.h"

namespace {

constexpr std::uint16_t usual_priority = 1;

STnodeType *nodeTypes;

}  // namespace

int nodeTypePrologue()
{
    nodeTypes = nullptr;
    return 0;
}

STnodeType *nodeTypeCreate(const char *name, STnodeTask task, STnodeInfo info, STnodeSniff sniff,
                           const STnodeThread &thread)
{
    DBGassert(name);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeTypeCreate: %s, stack: %u, priority: %d\n", name,
             thread.stackSize, thread.priority);
    auto *nodeType = bitfieldNew<STnodeType>();
    if (!nodeType)
        return nullptr;
    nodeType->name = name;
    nodeType->task = task;
    nodeType->info = info;
    nodeType->sniff = sniff;
    nodeType->thread = thread;
    if (thread.stackSize == 0)
        nodeType->thread.stackSize = NODE_USUAL_STACK_SIZE;
    if (thread.priority == 0)
        nodeType->thread.priority = usual_priority;
    listAppend(nodeTypes, nodeType);
    return nodeType;
}

int nodeTypeSetPreempt(STnodeType *nodeType, int preemptResources)
{
    DBGassert(!nodeTypeValidate(nodeType));
    DBGassert(preemptResources == 0 || preemptResources == 1);
    nodeType->preemptResources = preemptResources;
    return 0;
}

int nodeTypeSetPermanent(STnodeType *nodeType, int permanentResources)
{
    DBGassert(!nodeTypeValidate(nodeType));
    DBGassert(permanentResources == 0 || permanentResources == 1);
    nodeType->permanentResources = permanentResources;
    return 0;
}

const STapplicationHooks &nodeTypeGetHooks(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    DBGassert(!nodeTypeValidate(node->type));
    return node->type->hooks;
}

int nodeTypeValidate(const STnodeType *nodeType)
{
    return nodeType == nullptr;
}

STnodeType *nodeTypeFirst()
{
    return nodeTypes;
}

STnodeType *nodeTypeFindByName(const char *name)
{
    for (STnodeType *nodeType = nodeTypes; nodeType; nodeType = nodeType->next)
        if (!std::strcmp(nodeType->name, name))
            return nodeType;
    return nullptr;
}

STnodeType *nodeTypeNextSniffer(STnodeType *nodeType, const char **name, STnodeSniff *sniff)
{
    while (nodeType && !nodeType->sniff)
        nodeType = nodeType->next;
    *name = nodeType ? nodeType->name : nullptr;
    *sniff = nodeType ? nodeType->sniff : nullptr;
    return nodeType ? nodeType->next : nullptr;
}

int nodeTypeDelete(STnodeType *nodeType)
{
    DBGassert(!nodeTypeValidate(nodeType));
    bool node_type_found = listRemove(nodeTypes, nodeType);
    DBGassert(node_type_found);
    bitfieldFree(nodeType);
    return 0;
}

int nodeTypeDeleteAll()
{
    while (nodeTypes)
        nodeTypeDelete(nodeTypes);
    return 0;
}
