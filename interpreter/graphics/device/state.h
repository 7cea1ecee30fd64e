// state.h: everything that the device interface keeps for one language node.
//
// A node creates its state when it starts and makes it current in `pPDIstate`. Each sub-record is
// described in the header of the module that owns it.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/device.h"
#include "interpreter/graphics/device/graphics_state.h"
#include "interpreter/graphics/device/matrix.h"
#include "interpreter/graphics/path/path_space.h"
#include "interpreter/render/display_list/page.h"

struct NFclipCache;
struct STnode;

enum PDIinterpreter : std::uint8_t {
    PDI_UNCLAIMED = 1,
    PDI_PCL = DL_INTERPRETER_PCL5,  // with the HP-GL/2 that runs inside it
    PDI_PCLXL = DL_INTERPRETER_PCLXL,
};

// Called for each new drawing context; `onDemand` is set for those of PDIRcreatecontext(). Any
// result but DL_SUCCESS refuses the context.
using PDIcontextCallback = DLresult (*)(PDIstate *state, DLcontext *context, bool onDemand);

// The ids of PDIstate while none has been set.
constexpr std::uint16_t PDI_NO_PAPER = 0xffff, PDI_NO_BIN = 0xffff, PDI_NO_SOURCE = 0x6969;

struct PDIstate {
    PMspace *space = nullptr;
    PDIinterpreter interpreter = PDI_UNCLAIMED;  // set by PDIRsetinterpreter()
    DLrenderState renderState{};
    RefPtr<DLcontext> currentPageContext;  // the page, also while the device draws elsewhere
    PDIdevice CurrentDevice;
    PDIcontextCallback contextCreated = nullptr;
    RefPtr<RefCountObject> sharedObject;  // of the job

    // Value ids of the option manager.
    std::uint16_t paperSource = PDI_NO_SOURCE;
    std::uint16_t paperCode = PDI_NO_PAPER;
    std::uint16_t outputBin = PDI_NO_BIN;

    PDIlineAttributes line{};
    PDItransform transform;
    PDIpath path{};
    NFclipState *ClipRegion = nullptr;  // a stack; its top is the clip in force
    NFclipCache *clipCache = nullptr;
};

// The state of the node that runs.
extern PDIstate *pPDIstate;

// Gives the node a state and a record for the page environment. False, with everything undone, when
// memory is lacking.
bool PDIinitForNode(PMspace *space, STnode *node);
void PDItermForNode(STnode *node);
PDIstate *PDIstateOfNode(const STnode *node);

// Hands settings and matrices to another node's state. Buffers and contexts stay where they are.
void PDIcopyState(const PDIstate *source, PDIstate *destination);

// Around each job: the path space, of `pathPoints` points at first, and the fill engine. With
// `smallPathSpace`, fewer paths can be kept at a time, and they grow in smaller steps. A failed
// start (PDI_LIMCHEK) needs no PDIgstateTerminate().
PDIresult PDIgstateBegin(PDIstate *state, int pathPoints = 1000, bool smallPathSpace = true);
void PDIgstateTerminate(PDIstate *state);

// Drops the drawing context, and with it a page that wasn't queued.
void PDIdropRenderContext(PDIstate *state);

void PDIRsetinterpreter(PDIstate *state, PDIinterpreter kind);

inline PDIinterpreter PDIRgetinterpreter(const PDIstate *state)
{
    return state->interpreter;
}

// Whether the state follows the page environment of PCL 5 and PCL XL.
inline bool PDIisPCL(const PDIstate *state)
{
    return state->interpreter != PDI_UNCLAIMED;
}

// The setters of paper and source do nothing while the page settings are locked.
int PDIRgetpapercode(const PDIstate *state);
void gsSetPaperSize(PDIstate *state, int code);
int gsGetPaperSource(const PDIstate *state);
void gsSetPaperSource(PDIstate *state, int source);
int gsGetBin(const PDIstate *state);
void gsSetBin(PDIstate *state, int bin);
void gsSetSharedObject(PDIstate *state, RefPtr<RefCountObject> object);
