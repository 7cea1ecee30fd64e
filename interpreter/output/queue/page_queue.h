// page_queue.h: the way of a finished page from its language to the renderer.
//
// The language hands the page over with QMnewpage(). The page queue asks the state manager's print
// handlers for permission, has the page rendered to the job's output driver (or dropped) and comes
// back when that is done. It times every job and page.
#pragma once

#include <cstdint>

#include "interpreter/output/queue/page_descriptor.h"

struct ODdriverOps;
struct PageOutputQueuePage;
struct PageOutputQueueSet;
struct STjob;

// What the page queue is told, and how it has a page rendered. Many are never sent, and only have
// names for traces.
enum QMmessage : int {
    QM_FLUSH_THIS_ONE,
    QM_PRINT_THIS_ONE,
    QM_FLING_THIS_ONE,
    QM_FORGET_THIS_ONE,
    QM_SAY_GOODNIGHT,
    QM_NEW_PAGE = 6,
    QM_END_JOB,
    QM_OK_LAUNCH_PAGE,
    QM_DISCARD_PAGE,
    QM_PAGE_LAUNCHED,
    QM_PAGE_SAFE,
    QM_PAGE_GOING,
    QM_PAGE_ERROR,
    QM_REND_ERROR_ACK,
    QM_ERROR_CLEARED,
    QM_PAPER_OUT,
    QM_PAPER_RETRY,
    QM_RENDER_COMPLETE = 19,
    QM_PRINT_COMPLETE,
    QM_COMPLEXITY_ERROR,
    QM_REND_COPY_ACK = 23,
    QM_REND_SUCCESS_ACK,
    QM_FLUSH_THE_WORLD,
    QM_PICK_ISSUED = 27,
    QM_START_RENDERING = 31,
    QM_ERROR_CLEANUP,
    QM_COMPLEXITY_CLEANUP,
    QM_PAPER_OUT_CLEANUP,
    QM_COPY_CLEANUP = 36,
    QM_SUCCESS_CLEANUP,
    QM_BAND_DONE
};

// A page on its way to the engine: what the renderer and the output drivers work on.
struct physQueue {
    void *page;       // the language's display list
    PDIpageInfo etc;  // its paper, size and colours
    const ODdriverOps *driver;
    std::uint16_t paperSize;  // as it was granted, like the tray
    std::uint16_t tray;
    std::uint8_t moreCopies;  // the page is needed again (the page queue never says so)
    std::uint32_t launched;   // not used
    std::uint8_t busy;        // until the renderer is done with this record

    // Kept by the renderer.
    std::uint8_t abort;  // the page was given up
    std::uint16_t bandsRendered;
    std::uint16_t bandsDone;
    std::uint16_t scans_queued;  // rows that the driver took, counted by the driver
    std::uint16_t linesQueued;   // the same, counted by the renderer
    std::uint16_t scans_total;   // rows of the page

    // Kept by the output driver.
    PageOutputQueueSet *queueSet;
    PageOutputQueuePage *queuePage;
};

struct QMpage {
    std::uint32_t number;  // since the start
    void *page;            // the language's display list
    PDIpageInfo paperDesc;
    std::int16_t copies;
    std::uint16_t copiesLaunched;  // not used
};

// `how` is QM_PRINT_THIS_ONE or QM_DISCARD_PAGE, and `instance` is the renderer's number in traces.
// Clears `busy` when it is done with the queue.
using QMrenderer = void (*)(physQueue *queue, QMpage *page, int instance, int how);

int QMinit();      // 0, or -1 when memory is lacking
int QMepilogue();  // 0

void QMstartjob(STjob *job);
void QMendjob(STjob *job);

// Renders the page once, to the output driver with that number, which makes the copies. A negative
// count means collated ones. `page` is handed to the renderer, also when the page is dropped.
void QMnewpage(QMrenderer renderer, void *page, int driver, STjob *job, std::int16_t copies,
               const PDIpageInfo *paperDesc);

// How the print handlers answer PAGEPRINT, with the page request, and tell of the engine's
// troubles.
void QMpostmail(int message, void *detail);

const char *QMgetmsgname(int message);
