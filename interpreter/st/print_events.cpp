#include "interpreter/st/print_events.h"

#include "interpreter/dbg/dbg.h"
#include "interpreter/event/event.h"
#include "interpreter/om/option_manager.h"
#include "interpreter/qman/page_queue.h"
#include "interpreter/st/events.h"
#include "interpreter/st/job.h"
#include "interpreter/st/page_request.h"
#include "interpreter/st/state_manager.h"

namespace {

constexpr std::uint32_t tracePages = 0x100;  // and trays, covers, jams
constexpr std::uint32_t traceEngine = 0x2000;

void trace(std::uint32_t level, int event)
{
    DBGprint(DBGSTATEMANAGER, level, "STPrintHandleEvent: %s\n", STeventName(event));
}

STjob *jobIn(void *detail)
{
    auto *job = static_cast<STjob *>(detail);
    DBGassert(!jobValidate(job));
    return job;
}

void traceJob(int event, const STjob *job)
{
    DBGprint(DBGSTATEMANAGER, tracePages, "STPrintHandleEvent: %s for %s %s\n", STeventName(event),
             job->name, job->namePipeline);
}

void insertTray(int insertedOption, int sizeOption, const void *detail)
{
    OMSetCurrentEnum(insertedOption, OMPRINTER, OMtrayInserted::IN);
    OMSetCurrentEnum(sizeOption, OMPRINTER, STnumberIn(detail));
}

// Engines report paper for the first two trays only.
void markTray(int event, const void *detail, int inserted)
{
    int source = STnumberIn(detail);
    if (source != OMpaperSource::TRAY1 && source != OMpaperSource::TRAY2)
        return;
    int option = source == OMpaperSource::TRAY1 ? OMTRAY1_INSERTED : OMTRAY2_INSERTED;
    DBGprint(DBGSTATEMANAGER, traceEngine, "STPrintHandleEvent: %s %s\n", STeventName(event),
             OMOptionName(option));
    OMSetCurrentEnum(option, OMPRINTER, inserted);
}

// Pages outside the range that PJL asked for are dropped.
void answerPage(PAGEREQUEST *pageRequest)
{
    DBGassert(!pageRequestValidate(pageRequest));
    STjob *job;
    pageRequestGet(pageRequest, &job, nullptr);
    traceJob(PAGEPRINT, jobIn(job));
    bool drop = jobQueryPrint(job) || pageReconciliation(pageRequest);
    int message = drop ? QM_DISCARD_PAGE : QM_OK_LAUNCH_PAGE;
    DBGprint(DBGSTATEMANAGER, tracePages, "STPrintHandleEvent: sending to %s to QM\n",
             QMgetmsgname(message));
    QMpostmail(message, pageRequest);
}

}  // namespace

int STPrintHandleEvent(STnode *sender, int event, void *detail)
{
    switch (event) {
    case ENGINE_READY:
    case ENGINE_MOVING:
    case MANUAL_FEED_ACTIVE:
    case MANUAL_FEED_CLEAR:
        trace(traceEngine, event);
        return 1;
    case COVEROPEN:
    case PAPERJAM:
        trace(tracePages, event);
        QMpostmail(QM_PAGE_ERROR, sender);
        return 1;
    case COVERCLOSED:
    case JAMCLEAR:
        trace(tracePages, event);
        QMpostmail(QM_ERROR_CLEARED, sender);
        return 1;
    case PAPEROUT:
        trace(traceEngine, event);
        QMpostmail(QM_PAPER_OUT, sender);
        return 1;
    case ENGPAPERIN:
        markTray(event, detail, OMtrayInserted::IN);
        [[fallthrough]];
    case PAPERIN:
        trace(traceEngine, event);
        QMpostmail(QM_PAPER_RETRY, sender);
        return 1;
    case ENGPAPEROUT:
        markTray(event, detail, OMtrayInserted::INEMPTY);
        return 1;
    case TRAY1INSERT:
        trace(tracePages, event);
        insertTray(OMTRAY1_INSERTED, OMTRAY1_SIZE, detail);
        return 1;
    case TRAY2INSERT:
        trace(tracePages, event);
        insertTray(OMTRAY2_INSERTED, OMTRAY2_SIZE, detail);
        return 1;
    case TRAY1REMOVE:
        trace(tracePages, event);
        OMSetCurrentEnum(OMTRAY1_INSERTED, OMPRINTER, OMtrayInserted::OUT);
        return 1;
    case TRAY2REMOVE:
        trace(tracePages, event);
        OMSetCurrentEnum(OMTRAY2_INSERTED, OMPRINTER, OMtrayInserted::OUT);
        return 1;
    case PAGEPRINT:
        answerPage(static_cast<PAGEREQUEST *>(detail));
        return 1;
    case JOBQEMPTY:
        traceJob(event, jobIn(detail));
        eventPostFrom(stGetNode(), PAGEDELETE, detail, __FILE__, __LINE__);
        return 1;
    case PAGEDELETE:
        trace(tracePages, event);
        jobEndPrinting(jobIn(detail));
        return 1;
    case PRINTOVERRUN:
        traceJob(event, jobIn(detail));
        return 1;
    case PAGE_COUNTER:
        trace(traceEngine, event);
        OMIncrement(OMNPAGES, OMSYSTEM);
        return 1;
    }
    return 0;
}

int stPrintDeleteHandler(STnode *, int event, void *detail)
{
    if (event != SIDECOMPLETE)
        return 0;
    jobSideComplete(jobIn(detail));
    return 1;
}
