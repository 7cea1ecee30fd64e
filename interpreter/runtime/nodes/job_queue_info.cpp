// What the page queue has noted about a job's pages.

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/trace.h"

namespace {

const char *flag_name(std::uint32_t flag)
{
    return flag ? "T" : "F";
}

bool jobQueueInfoInvariant(const STjobQueueInfo *queueInfo)
{
    return queueInfo->sidesQueued >= queueInfo->sidesPrinted && queueInfo->collatedFlag <= 1 &&
           queueInfo->duplexedFlag <= 1;
}

void print_and_check(const STjob *job)
{
    if (DBGmask(DBGJOBS) & JOB_TRACE_QUEUE)
        jobPrintQueueInfo(job);
    DBGassert(jobQueueInfoInvariant(&job->queueInfo));
}

}  // namespace

void jobGetQueueInfo(const STjob *job, STjobQueueInfo *pJobQueueInfo)
{
    DBGassert(!jobValidate(job));
    DBGassert(((pJobQueueInfo) != 0));
    *pJobQueueInfo = job->queueInfo;
}

void jobSetCopies(STjob *job, int jobCopies)
{
    DBGassert(!jobValidate(job));
    DBGassert(jobCopies > 0);
    job->queueInfo.jobCopies = jobCopies;
    print_and_check(job);
}

void jobPageQueued(STjob *job, int queueCopies, int collatedFlag, int duplexedFlag)
{
    DBGassert(!jobValidate(job));
    DBGassert(queueCopies > 0);
    DBGassert(collatedFlag == 0 || collatedFlag == 1);
    DBGassert(duplexedFlag == 0 || duplexedFlag == 1);
    DBGprint(DBGJOBS, JOB_TRACE_QUEUE,
             "JOB: page queued: job: %p, queueCopies: %d, collated: %s, duplexed: %s\n",
             static_cast<void *>(job), queueCopies, flag_name(collatedFlag),
             flag_name(duplexedFlag));
    STjobQueueInfo &queueInfo = job->queueInfo;
    if (!queueInfo.pagesQueued) {
        queueInfo.queueCopies = queueCopies;
        queueInfo.collatedFlag = collatedFlag;
        queueInfo.duplexedFlag = duplexedFlag;
    }
    ++queueInfo.pagesQueued;
    queueInfo.sidesQueued += duplexedFlag ? 2 * queueCopies : queueCopies;
    print_and_check(job);
}

// The page queue counts a side as launched and printed when it has been rendered, or as flushed
// when it was discarded. In both cases the event SIDECOMPLETE follows, which counts it as complete.

void jobSideLaunched(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_QUEUE, "JOB: side launched: job: %p\n", static_cast<void *>(job));
    ++job->queueInfo.sidesLaunched;
    print_and_check(job);
}

void jobSideFlushed(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_QUEUE, "JOB: side flushed: job: %p\n", static_cast<void *>(job));
    ++job->queueInfo.sidesFlushed;
    print_and_check(job);
}

void jobSidePrinted(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_QUEUE, "JOB: side printed: job: %p\n", static_cast<void *>(job));
    ++job->queueInfo.sidesPrinted;
    print_and_check(job);
}

void jobSideComplete(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_QUEUE, "JOB: SIDECOMPLETE event posted: job: %p\n",
             static_cast<void *>(job));
    ++job->queueInfo.sidesComplete;
    print_and_check(job);
}

int jobInQueue(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->queueInfo.sidesFlushed + job->queueInfo.sidesPrinted < job->queueInfo.sidesQueued;
}

int jobSidesOutstanding(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->queueInfo.sidesComplete < job->queueInfo.sidesQueued;
}

void jobPrintQueueInfo(const STjob *job)
{
    const STjobQueueInfo &queueInfo = job->queueInfo;
    BIOSprintf("\tpages queued = %u\n", queueInfo.pagesQueued);
    BIOSprintf("\tsides queued: %u, flushed: %u, launched: %u, printed: %u\n",
               queueInfo.sidesQueued, queueInfo.sidesFlushed, queueInfo.sidesLaunched,
               queueInfo.sidesPrinted);
    BIOSprintf("\treq copies: %u, queue copies: %u\n", queueInfo.jobCopies, queueInfo.queueCopies);
    BIOSprintf("\tcollated: %s, duplexed: %s\n\n", flag_name(queueInfo.collatedFlag),
               flag_name(queueInfo.duplexedFlag));
}
