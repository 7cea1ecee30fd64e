// page.h: the context of a whole page, which records what is drawn and prints it later.
//
//     auto page = DLpageContextCreate(&renderState, colorFormatK1, width, height, 128);
//     page->SetFillColor({0});
//     page->Erase();
//     ... draw ...
//     if (page->Stop() == DL_SUCCESS)
//         QMnewpage(DLRenderer, page.take(), driver, job, copies, &description);
//
// A drawing that fails (DL_ALLOCFAIL) may have reached some of its bands: give up the page.
#pragma once

#include "interpreter/render/display_list/context.h"

class DLpageContext;
struct physQueue;
struct QMpage;

constexpr std::uint8_t DL_INTERPRETER_PCL5 = 2;
constexpr std::uint8_t DL_INTERPRETER_PCLXL = 4;

// The display list's part of a device-interface state, which holds it by value. Its owner zeroes
// it and sets the first two fields; the display list keeps the others.
struct DLrenderState {
    PMspace *space;
    std::uint8_t interpreterKind;

    DLpageContext *pageContext;  // the page that is being drawn; not counted
    int lastReclaimState;        // the reclaimer that ran last, or 0
};

// Between these two calls the page that is being drawn gives up memory when an allocation fails.
void DLReclaimInstall(DLrenderState *state);
void DLReclaimRemove(DLrenderState *state);

// Null when memory is short, or a size is outside 1 to 32767 (32736 for the width). The reserve is
// memory that the page holds back for reclaiming. The requirements are the buffers that it needs to
// be printed.
RefPtr<DLcontext> DLpageContextCreate(DLrenderState *state, DLcolorFormat colorFormat, int width,
                                      int height, int bandHeight, bool noReserve = false,
                                      bool registerRequirements = true);

// Describes rows of a page as DLRender() wants them: padded to whole words, and without data yet.
DLsurface DLBandSurface(DLcolorFormat colorFormat, int width, int top, int height);

// The renderer for QMnewpage(), whose `page` is a DLcontext * of a stopped page. It takes over one
// reference to it.
void DLRenderer(physQueue *queue, QMpage *page, int instance, int how);
