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
    std::uint8_t interpreterKind;  // one of the two above

    DLpageContext *pageContext;  // the page that is being drawn; not counted
    // When memory is short, three reclaimers compress the page, each more thoroughly than the one
    // before; the third loses detail. This is the one that ran last: 1 or 2, or 0 at first and
    // after the third.
    int lastReclaimState;
};

// Between these two calls the page that is being drawn gives up memory when an allocation fails.
void DLReclaimInstall(DLrenderState *state);
void DLReclaimRemove(DLrenderState *state);

// Makes the page that `state` reclaims memory from. Null when memory is short, or a size is outside
// 1 to 32767 (32736 for the width). The reserve is memory that the page holds back for reclaiming.
// The requirements are the buffers that it needs to be printed.
RefPtr<DLcontext> DLpageContextCreate(DLrenderState *state, DLcolorFormat colorFormat, int width,
                                      int height, int bandHeight, bool noReserve = false,
                                      bool registerRequirements = true);

// Describes `height` rows of a page from row `top` on, as DLRender() wants them: padded to whole
// words, and without data yet.
DLsurface DLBandSurface(DLcolorFormat colorFormat, int width, int top, int height);

// The renderer for QMnewpage(), whose `page` is a DLcontext * of a stopped page. It drops one
// reference to that, unless `queue` says that the page is needed for more copies. `instance` and
// `how` are those of a QMrenderer.
void DLRenderer(physQueue *queue, QMpage *page, int instance, int how);
