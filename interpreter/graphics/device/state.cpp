#include "interpreter/graphics/device/state.h"

#include <memory>

#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/node.h"

PDIstate *pPDIstate;

namespace {

PDIstate *PDIcreateState(PMspace *space)
{
    void *memory = bitfieldMalloc(sizeof(PDIstate));
    if (!memory)
        return nullptr;
    return new (memory) PDIstate{.space = space, .renderState = {space, PDI_UNCLAIMED}};
}

void PDIfreeState(STnode *node)
{
    PDIstate *state = PDIstateOfNode(node);
    if (pPDIstate == state)
        pPDIstate = nullptr;
    std::destroy_at(state);
    bitfieldFree(state);
    node->gstate = nullptr;
}

}  // namespace

bool PDIinitForNode(PMspace *space, STnode *node)
{
    node->gstate = PDIcreateState(space);
    if (!node->gstate)
        return false;
    if (nodeAttachSharedState(node))
        return true;
    PDIfreeState(node);
    return false;
}

void PDItermForNode(STnode *node)
{
    if (!node->gstate)
        return;
    PDIfreeState(node);
    nodeDetachSharedState(node);
}

PDIstate *PDIstateOfNode(const STnode *node)
{
    return static_cast<PDIstate *>(nodeGetGstate(node));
}

void PDIcopyState(const PDIstate *source, PDIstate *destination)
{
    PDIRsetinterpreter(destination, source->interpreter);
    destination->CurrentDevice = source->CurrentDevice;
    destination->CurrentDevice.context = nullptr;
    destination->contextCreated = source->contextCreated;
    destination->paperSource = source->paperSource;
    destination->paperCode = source->paperCode;
    destination->outputBin = source->outputBin;
    destination->transform = source->transform;
}

PDIresult PDIgstateBegin(PDIstate *state, int pathPoints, bool smallPathSpace)
{
    PDI1global.passage = PDI1_NO_PASSAGE;
    PDIdevreset(state, PDI_RESET_BEFORE_JOB);
    PDIdropRenderContext(state);
    PDIRsetResolution(state, {600, 600});

    if (!pathSpaceInit(state, smallPathSpace))
        return PDI_LIMCHEK;
    PDIresult result = pathNewSpace(state, pathPoints);
    if (result == PDI_OK)
        result = fill_prolog(state);
    if (result != PDI_OK)
        pathSpaceTerm(state);
    return result;
}

void PDIgstateTerminate(PDIstate *state)
{
    PDIdropRenderContext(state);
    fill_epilog(state);
    pathSpaceTerm(state);
    PDIdevreset(state, PDI_RESET_AFTER_JOB);
}

void PDIdropRenderContext(PDIstate *state)
{
    state->CurrentDevice.context = nullptr;
    state->currentPageContext = nullptr;
}

void PDIRsetinterpreter(PDIstate *state, PDIinterpreter kind)
{
    state->interpreter = kind;
    state->renderState.interpreterKind = kind;
}

int PDIRgetpapercode(const PDIstate *state)
{
    return state->paperCode;
}

void gsSetPaperSize(PDIstate *state, int code)
{
    if (!PDI1settingsLocked())
        state->paperCode = code;
}

int gsGetPaperSource(const PDIstate *state)
{
    return state->paperSource;
}

void gsSetPaperSource(PDIstate *state, int source)
{
    if (!PDI1settingsLocked())
        state->paperSource = source;
}

int gsGetBin(const PDIstate *state)
{
    return state->outputBin;
}

void gsSetBin(PDIstate *state, int bin)
{
    state->outputBin = bin;
}

void gsSetSharedObject(PDIstate *state, RefPtr<RefCountObject> object)
{
    state->sharedObject = std::move(object);
}
