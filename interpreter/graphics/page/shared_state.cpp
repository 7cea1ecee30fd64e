/*
 * Gives each attached node its own copy of the global page environment, swapped as nodes yield and
 * resume. Attaching makes the copy, saving and restoring carry the globals to and from it, and
 * detaching frees it. A master copy, counted by its users, lasts while at least one node is
 * attached. The wait for memory yields as well, so it saves before and restores after.
 */
#include "interpreter/graphics/page/shared_state.h"

#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/trace.h"
#include "interpreter/runtime/nodes/node.h"

namespace {

struct PDI1shared {
    PDI1state state;
    PDI1pageState page;
    std::uint16_t paperCode;
    std::uint16_t paperSource;
};

struct {
    int users;
    PDI1shared *master;  // what the first node found
} shared;

struct {
    STnode *node;
    STjob *job;
    bool waited;
} current;

PDI1shared *record_of(const STnode *node)
{
    return static_cast<PDI1shared *>(nodeGetSharedState(node));
}

void sharedStateStore(const PDIstate *state, PDI1shared &record)
{
    record = {PDI1, PDI1page, state->paperCode, state->paperSource};
}

void sharedStateLoad(PDIstate *state, const PDI1shared &record)
{
    PDI1 = record.state;
    // The page must be in place before the bin is set below, which is read from it.
    PDI1page = record.page;
    gsSetPaperSize(state, record.paperCode);
    gsSetPaperSource(state, record.paperSource);
    gsSetBin(state, PDI1page.outputBin);
}

void drop_user()
{
    if (--shared.users == 0)
        bitfieldFree(std::exchange(shared.master, nullptr));
}

}  // namespace

// With another node attached, this overwrites the globals, so the environment of a node that was
// running must have been saved before.
bool nodeAttachSharedState(STnode *node)
{
    if (shared.users > 0) {
        sharedStateLoad(PDIstateOfNode(node), *shared.master);
    } else {
        shared.master = bitfieldNew<PDI1shared>();
        if (!shared.master)
            return false;
        sharedStateStore(PDIstateOfNode(node), *shared.master);
    }
    ++shared.users;

    PDI1shared *record = bitfieldNew<PDI1shared>();
    if (!record) {
        // The count is already raised. Lowering it also frees the master if this was the first
        // node.
        drop_user();
        return false;
    }
    *record = *shared.master;
    nodeSetSharedState(node, record);
    return true;
}

void nodeDetachSharedState(STnode *node)
{
    // Otherwise a later wait would report a node that has been detached.
    if (current.node == node)
        current = {};
    if (!record_of(node))
        return;
    bitfieldFree(record_of(node));
    nodeSetSharedState(node, nullptr);
    drop_user();
}

void nodeSaveSharedState(STnode *node)
{
    if (record_of(node))
        sharedStateStore(PDIstateOfNode(node), *record_of(node));
}

void nodeRestoreSharedState(STnode *node)
{
    pPDIstate = PDIstateOfNode(node);
    if (record_of(node))
        sharedStateLoad(pPDIstate, *record_of(node));
}

void PDI1setCurrentJob(STnode *node, STjob *job)
{
    current = {node, job};
}

STjob *PDI1getCurrentJob()
{
    return current.job;
}

STnode *PDI1getCurrentNode()
{
    return current.node;
}

// The job is tested before the flag is set, so a call between jobs doesn't use up the one wait.
void PDI1waitForMemory(const char *file, int line)
{
    // Outside a job there are no pages to wait for: the node fails its start by itself.
    if (!current.job || std::exchange(current.waited, true))
        return;
    DBGprint(DBGMEMORY, MEMORY_TRACE_SHORTAGE, "PDI1waitForMemory: called from %s:%d\n", file,
             line);
    // Held in a local, because current may be set anew while other nodes run.
    STnode *node = current.node;
    nodeSaveSharedState(node);

    int event = NODE_OUT_OF_MEMORY;
    void *detail = current.job;
    int error = nodeSendControl(node, event, detail);
    DBGassert(!error);
    STRespond(node, &event, &detail);
    nodeRestoreSharedState(node);
}

void PDI1noMemoryHandler()
{
    PDI1waitForMemory();
}
