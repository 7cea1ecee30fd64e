/*
 * Takes each finished page from a language and sees it through to the renderer, one at a time and
 * within a single call. QMnewpage() fills the one shared page record and queue entry, asks the
 * print handlers for permission by an event, and then has the page either printed or discarded.
 * The handlers answer through QMpostmail(), which leaves its message in the same shared state. Job
 * bookkeeping and events surround these steps, and their order matters. QMinit() must come first,
 * because it creates the page request that the question is about.
 */
#include "interpreter/output/queue/page_queue.h"

#include <cstdio>
#include <cstdlib>

#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_times.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/page_request.h"
#include "interpreter/runtime/time/timer.h"

namespace {

// Trace levels. traceTimed() takes the number of a bit.
constexpr int timed_pages = 6;
constexpr int timed_jobs = 7;
// Bit 6, or 0x40: the same level as `timed_pages`, once as a mask for DBGprint() and once as a
// number for traceTimed().
constexpr std::uint32_t trace_steps = 1 << timed_pages;

constexpr int only_renderer = 1;

// All the state of the queue. There is one of each thing, so a second page can't begin before the
// first is through.
struct {
    std::uint32_t jobs;   // started since QMinit(); nobody reads it
    std::uint32_t pages;  // since the start
    PAGEREQUEST *pageRequest;
    physQueue pq;
    QMpage page;

    // One message: the latest.
    bool has_mail;
    // Valid only while `has_mail` is set or right after it was cleared. A newer message replaces
    // an unread one.
    int message;
    void *detail;
} qman;

constexpr struct {
    int message;
    const char *name;
} message_names[] = {
    {QM_FLUSH_THIS_ONE, "FLUSH THIS ONE"},
    {QM_PRINT_THIS_ONE, "PRINT THIS ONE"},
    {QM_FLING_THIS_ONE, "FLING THIS ONE"},
    {QM_FORGET_THIS_ONE, "FORGET THIS ONE"},
    {QM_SAY_GOODNIGHT, "SAY GOODNIGHT"},
    {QM_NEW_PAGE, "NEW PAGE"},
    {QM_END_JOB, "END JOB"},
    {QM_OK_LAUNCH_PAGE, "OK LAUNCH PAGE"},
    {QM_DISCARD_PAGE, "DISCARD PAGE"},
    {QM_PAGE_LAUNCHED, "PAGE LAUNCHED"},
    {QM_PAGE_SAFE, "PAGE SAFE"},
    {QM_PAGE_GOING, "PAGE GOING"},
    {QM_PAGE_ERROR, "PAGE ERROR"},
    {QM_REND_ERROR_ACK, "REND ERROR ACK"},
    {QM_ERROR_CLEARED, "ERROR CLEARED"},
    {QM_PAPER_OUT, "PAPER OUT"},
    {QM_PAPER_RETRY, "PAPER RETRY"},
    {QM_RENDER_COMPLETE, "RENDER COMPLETE"},
    {QM_PRINT_COMPLETE, "PRINT COMPLETE"},
    {QM_COMPLEXITY_ERROR, "COMPLEXITY ERROR"},
    {QM_REND_COPY_ACK, "REND COPY ACK"},
    {QM_REND_SUCCESS_ACK, "REND SUCCESS ACK"},
    {QM_FLUSH_THE_WORLD, "FLUSH THE WORLD"},
    {QM_PICK_ISSUED, "PICK ISSUED"},
    {QM_START_RENDERING, "START RENDERING"},
    {QM_ERROR_CLEANUP, "ERROR CLEANUP"},
    {QM_COMPLEXITY_CLEANUP, "COMPLEXITY CLEANUP"},
    {QM_PAPER_OUT_CLEANUP, "PAPER_OUT CLEANUP"},
    {QM_COPY_CLEANUP, "COPY CLEANUP"},
    {QM_SUCCESS_CLEANUP, "SUCCESS CLEANUP"},
    {QM_BAND_DONE, "BAND DONE"},
};

// Asks the print handlers, which answer before the event comes back.
int ask_for_permission()
{
    DBGprint(DBGPRINTQUEUE, trace_steps, "Begging permission to print size %d, tray %d\n",
             qman.page.paperDesc.paperSize, qman.page.paperDesc.tray);
    // Clears old mail first, so that the check after the event proves that a handler has answered
    // this very question.
    qman.has_mail = false;
    eventPost(PAGEPRINT, qman.pageRequest, __FILE__, __LINE__);
    DBGassert(qman.has_mail);
    // The answer must name the request that was posted. Mail about anything else isn't permission
    // for this page.
    DBGassert(qman.detail == qman.pageRequest);
    qman.has_mail = false;
    return qman.message;
}

// The handlers may have granted another tray or size.
void take_granted_paper()
{
    PDIpageInfo *granted;
    // Only `tray` and `paperSize` of the entry itself change. `etc` keeps what the job asked for,
    // which is what the comparisons below go by.
    pageRequestGet(qman.pageRequest, nullptr, &granted);
    qman.pq.tray = granted->tray;
    qman.pq.paperSize = granted->paperSize;
    if (granted->tray != qman.pq.etc.tray)
        DBGprint(DBGPRINTQUEUE, trace_steps, "tray altered to %d\n", granted->tray);
    if (granted->paperSize != qman.pq.etc.paperSize)
        DBGprint(DBGPRINTQUEUE, trace_steps, "size altered to %d\n", granted->paperSize);
}

void count_printed_copies()
{
    // One event for each copy, so 3 copies count as 3 pages. The renderer has run by now, and if
    // it left `abort` set, nothing is counted.
    for (int copy = 0; copy < qman.page.copies && !qman.pq.abort; ++copy)
        eventPost(PAGE_COUNTER, nullptr, __FILE__, __LINE__);
}

void launch(QMrenderer renderer, STjob *job)
{
    // Any answer but these two stops the interpreter.
    switch (ask_for_permission()) {
    case QM_OK_LAUNCH_PAGE:
        take_granted_paper();
        // Set before the renderer gets the entry. It has to be cleared again by the time of the
        // next page, as QMnewpage() asserts.
        qman.pq.busy = 1;
        renderer(&qman.pq, &qman.page, only_renderer, QM_PRINT_THIS_ONE);
        count_printed_copies();
        jobSideLaunched(job);
        jobSidePrinted(job);
        return;
    case QM_DISCARD_PAGE:
        // The renderer hears of a discarded page too, but no copies are counted and the job
        // records the side as flushed, not printed.
        renderer(&qman.pq, &qman.page, only_renderer, QM_DISCARD_PAGE);
        jobSideFlushed(job);
        return;
    }
    DBGstop();
}

}  // namespace

int QMinit()
{
    // `pages` is left alone here, so page numbers run on if the queue is set up again.
    qman.has_mail = false;
    qman.pq.busy = 0;
    qman.jobs = 0;
    qman.pageRequest = pageRequestCreate();
    if (qman.pageRequest)
        return 0;
    DBGwarn(DBGPRINTQUEUE, "Unable to create pageRequest\n");
    return -1;
}

int QMepilogue()
{
    // The pointer is cleared as well, so that no deleted request stays behind. Pages need another
    // QMinit() after this.
    pageRequestDelete(qman.pageRequest);
    qman.pageRequest = nullptr;
    return 0;
}

void QMstartjob(STjob *)
{
    DBGprint(DBGPRINTQUEUE, trace_steps, "QMstartjob()\n");
    ++qman.jobs;
    accumTimeStartJob();
}

void QMendjob(STjob *job)
{
    traceTimed(DBGPRINTQUEUE, timed_jobs, "QMendjob(%p)", static_cast<void *>(job));
    accumTimeEndJob();
}

void QMnewpage(QMrenderer renderer, void *page, int driver, STjob *job, std::int16_t copies,
               const PDIpageInfo *paperDesc)
{
    // Both validators return 0 for something valid, hence the negations.
    DBGassert(!ODValidateDriver(driver));
    DBGassert(!jobValidate(job));
    physQueue *pq = &qman.pq;
    DBGassert(!pq->busy);
    DBGprint(DBGPRINTQUEUE, trace_steps, "QMnewpage() -- ");
    traceTimed(DBGPRINTQUEUE, timed_pages, "page at %p", page);
    // Tested before `pages` is incremented below, so the message can come only with the first
    // page.
    if (copies > 1 && !paperDesc->simplex && qman.pages == 0)
        BIOSprintf(
            "depending on driver design, multiple copies with duplex may not be supported\n");

    // The page is rendered once. The output driver makes the copies, collated ones too, since no
    // memory here could hold a whole job.
    qman.page = {};
    qman.page.number = ++qman.pages;
    qman.page.page = page;
    // The sign is a flag of its own, handed to jobPageQueued() below: -3 means 3 copies with the
    // flag set.
    qman.page.copies = std::abs(copies);
    qman.page.paperDesc = *paperDesc;
    qman.page.paperDesc.copies = qman.page.copies;
    pageRequestSet(qman.pageRequest, job, &qman.page.paperDesc);
    pageRequestSetCount(qman.pageRequest, qman.page.copies);
    *pq = {};
    // The whole entry was cleared just before, so this and the next two fields must be filled in
    // afterwards. The same goes for the granted tray and size, which launch() adds.
    pq->page = page;
    pq->etc = qman.page.paperDesc;
    pq->driver = ODGetVector(driver);

    constexpr int renderings = 1, is_duplexed = 0;  // each side comes as a page of its own
    // The job must know of the page before SIDEQUEUED is posted, and launch() must have recorded
    // it as printed or flushed before the check that the job has left the queue. Only then is
    // JOBQEMPTY true.
    jobPageQueued(job, renderings, copies < 0, is_duplexed);
    eventPost(SIDEQUEUED, job, __FILE__, __LINE__);
    launch(renderer, job);
    eventPost(SIDECOMPLETE, job, __FILE__, __LINE__);
    DBGassert(!jobInQueue(job));
    eventPost(JOBQEMPTY, job, __FILE__, __LINE__);
    accumTimePage();
}

void QMpostmail(int message, void *detail)
{
    // Called by a handler while ask_for_permission() is still waiting in eventPost(). It only
    // stores the message, and `detail` has to be the page request if it is an answer.
    qman.has_mail = true;
    qman.message = message;
    qman.detail = detail;
}

const char *QMgetmsgname(int message)
{
    for (const auto &entry : message_names)
        if (entry.message == message)
            return entry.name;
    // Shared by all unknown codes, so the text returned for one, such as "Bad QM_MESG code 99", is
    // overwritten by the next. Names from the table stay as they are.
    static char text[40];
    DBGwarn(DBGPRINTQUEUE, "Unknown QM_MESG code %d in QMgetmsgname()!\n", message);
    std::snprintf(text, sizeof text, "Bad QM_MESG code %d", message);
    return text;
}
