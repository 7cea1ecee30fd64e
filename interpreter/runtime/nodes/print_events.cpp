#include "interpreter/runtime/nodes/print_events.h"

#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/page_request.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

void trace(std::uint32_t level, int event)
{
    DBGprint(DBGSTATEMANAGER, level, "STPrintHandleEvent: %s\n", STeventName(event));
}

STjob *job_in(void *detail)
{
    auto *job = static_cast<STjob *>(detail);
    DBGassert(!jobValidate(job));
    return job;
}

void trace_job(int event, const STjob *job)
{
    DBGprint(DBGSTATEMANAGER, ST_TRACE_PAGES, "STPrintHandleEvent: %s for %s %s\n",
             STeventName(event), job->name, job->namePipeline);
}

void insert_tray(int inserted_option, int size_option, const void *detail)
{
    OMSetCurrentEnum(inserted_option, OMPRINTER, OMtrayInserted::IN);
    OMSetCurrentEnum(size_option, OMPRINTER, STnumberIn(detail));
}

// Engines report paper for the first two trays only.
void mark_tray(int event, const void *detail, int inserted)
{
    int source = STnumberIn(detail);
    if (source != OMpaperSource::TRAY1 && source != OMpaperSource::TRAY2)
        return;
    int option = source == OMpaperSource::TRAY1 ? OMTRAY1_INSERTED : OMTRAY2_INSERTED;
    DBGprint(DBGSTATEMANAGER, ST_TRACE_ENGINE, "STPrintHandleEvent: %s %s\n", STeventName(event),
             OMOptionName(option));
    OMSetCurrentEnum(option, OMPRINTER, inserted);
}

// Pages outside the range that PJL asked for are dropped. The others get their tray.
void answer_page(PAGEREQUEST *pageRequest)
{
    DBGassert(!pageRequestValidate(pageRequest));
    STjob *job;
    pageRequestGet(pageRequest, &job, nullptr);
    DBGassert(!jobValidate(job));
    trace_job(PAGEPRINT, job);
    int message = QM_DISCARD_PAGE;
    if (!jobQueryPrint(job)) {
        pageReconciliation(pageRequest);
        message = QM_OK_LAUNCH_PAGE;
    }
    DBGprint(DBGSTATEMANAGER, ST_TRACE_PAGES, "STPrintHandleEvent: sending to %s to QM\n",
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
        trace(ST_TRACE_ENGINE, event);
        return 1;
    case COVEROPEN:
    case PAPERJAM:
        trace(ST_TRACE_PAGES, event);
        QMpostmail(QM_PAGE_ERROR, sender);
        return 1;
    case COVERCLOSED:
    case JAMCLEAR:
        trace(ST_TRACE_PAGES, event);
        QMpostmail(QM_ERROR_CLEARED, sender);
        return 1;
    case PAPEROUT:
        trace(ST_TRACE_ENGINE, event);
        QMpostmail(QM_PAPER_OUT, sender);
        return 1;
    case ENGPAPERIN:
        mark_tray(event, detail, OMtrayInserted::IN);
        [[fallthrough]];
    case PAPERIN:
        trace(ST_TRACE_ENGINE, event);
        QMpostmail(QM_PAPER_RETRY, sender);
        return 1;
    case ENGPAPEROUT:
        mark_tray(event, detail, OMtrayInserted::INEMPTY);
        return 1;
    case TRAY1INSERT:
        trace(ST_TRACE_PAGES, event);
        insert_tray(OMTRAY1_INSERTED, OMTRAY1_SIZE, detail);
        return 1;
    case TRAY2INSERT:
        trace(ST_TRACE_PAGES, event);
        insert_tray(OMTRAY2_INSERTED, OMTRAY2_SIZE, detail);
        return 1;
    case TRAY1REMOVE:
        trace(ST_TRACE_PAGES, event);
        OMSetCurrentEnum(OMTRAY1_INSERTED, OMPRINTER, OMtrayInserted::OUT);
        return 1;
    case TRAY2REMOVE:
        trace(ST_TRACE_PAGES, event);
        OMSetCurrentEnum(OMTRAY2_INSERTED, OMPRINTER, OMtrayInserted::OUT);
        return 1;
    case PAGEPRINT:
        answer_page(static_cast<PAGEREQUEST *>(detail));
        return 1;
    case JOBQEMPTY:
        trace_job(event, job_in(detail));
        eventPostFrom(stGetNode(), PAGEDELETE, detail, __FILE__, __LINE__);
        return 1;
    case PAGEDELETE:
        trace(ST_TRACE_PAGES, event);
        jobEndPrinting(job_in(detail));
        return 1;
    case PRINTOVERRUN:
        trace_job(event, job_in(detail));
        return 1;
    case PAGE_COUNTER:
        trace(ST_TRACE_ENGINE, event);
        OMIncrement(OMNPAGES, OMSYSTEM);
        return 1;
    }
    return 0;
}

int stPrintDeleteHandler(STnode *, int event, void *detail)
{
    if (event != SIDECOMPLETE)
        return 0;
    jobSideComplete(job_in(detail));
    return 1;
}
