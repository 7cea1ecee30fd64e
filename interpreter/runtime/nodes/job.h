// job.h: one stretch of input, from its request until its last page has printed.
//
// A job is created for a channel and a pipeline, requested, run by the state manager and ended by
// its node. It stays while pages of it wait for the engine, then it is deleted. Permanent jobs are
// reset to JOB_CREATED instead.
#pragma once

#include <cstdint>

struct IOchannel;
struct STpipeline;

enum STjobStatus : std::uint8_t {
    JOB_CREATED = 1,
    JOB_REQUESTED,
    JOB_RUNNING,
    JOB_ENDED,
    JOB_PRINTING,
    JOB_DELETED
};

// What has become of the job's pages. A side is counted once for each time that it is rendered.
struct STjobQueueInfo {
    std::uint32_t pagesQueued;
    std::uint32_t sidesQueued;
    std::uint32_t sidesLaunched;
    std::uint32_t sidesFlushed;
    std::uint32_t sidesPrinted;
    std::uint32_t sidesComplete;
    std::uint32_t jobCopies;  // as the job asked

    // How the job's first page was queued.
    std::uint32_t queueCopies;  // how often it is rendered
    std::uint32_t collatedFlag;
    std::uint32_t duplexedFlag;
};

struct STjob {
    STjob *next;
    std::uint8_t status;  // STjobStatus
    std::uint32_t id;
    const char *name;  // neither name is copied
    const char *namePipeline;
    STpipeline *pipeline;
    int permanent;
    int driver;  // of the output (interpreter/output/drivers)
    IOchannel *input;
    IOchannel *output;
    IOchannel *qa;  // nothing uses it
    IOchannel *debug;

    // Nothing reads these but job.cpp. While the job runs: what its channels had moved before it.
    // Afterwards: what it has moved itself.
    std::uint32_t inputBytes;
    std::uint32_t outputBytes;

    std::uint32_t inputTimeout;  // milliseconds
    std::uint32_t startTime;     // as timerNow()
    std::uint32_t endTime;       // 0 until then
    int outOfMemoryReported;
    STjobQueueInfo queueInfo;
};

int jobPrologue();  // these two return 0
int jobEpilogue();

// Null when memory is lacking. The second one also calls jobAssignRequest(), with the default
// driver.
STjob *jobCreate(const char *name, const char *namePipeline);
STjob *jobCreateRequest(const char *name, const char *namePipeline, IOchannel *channel);

// Says what a job in status JOB_CREATED is to run, and on what; jobRequest() lets it run. The
// channel (if any) becomes all four channels of the job; driver 0 is the default one.
void jobAssignRequest(STjob *job, const char *name, const char *namePipeline, IOchannel *channel,
                      int driver);

// 0, or 1 when the job's status doesn't allow it.
int jobRequest(STjob *job);
int jobRun(STjob *job, STpipeline *pipeline);

// Ends a job that runs. While pages of it wait for the engine it stays, in status JOB_PRINTING;
// else it is deleted, and NODE_JOB_ENDED posted. The reason, an event, is only traced.
void jobEndRunning(STjob *job, int reason);

// Deletes a job in status JOB_PRINTING, and posts NODE_JOB_ENDED. Leaves others as they are.
void jobEndPrinting(STjob *job);
int jobDelete(STjob *job);  // returns 0

int jobValidate(const STjob *job);  // 0 unless null
IOchannel *jobGetInputChannel(const STjob *job);
IOchannel *jobGetOutputChannel(const STjob *job);
IOchannel *jobGetQaChannel(const STjob *job);
IOchannel *jobGetDebugChannel(const STjob *job);
int jobGetDriver(const STjob *job);
void jobSetDriver(STjob *job, int driver);
int jobGetStatus(const STjob *job);
std::uint32_t jobGetId(const STjob *job);
const char *jobGetName(const STjob *job);
const char *jobGetPipelineName(const STjob *job);
std::uint32_t jobGetInputTimeout(const STjob *job);
int jobSetInputTimeout(STjob *job, std::uint32_t milliseconds);  // returns 0, like the next
int jobSetPermanent(STjob *job, int permanent);
void jobSetEndTime(STjob *job);
std::uint32_t jobGetElapsed(const STjob *job);  // milliseconds
const char *jobStatusName(int status);

STjob *jobFindByStatus(int status);
STjob *jobFirstRequested();
STjob *jobFirstRunning();
STjob *jobFirstPrinting();

// 1 when the job's next page is to be dropped: it lies outside the pages that PJL asked for.
int jobQueryPrint(const STjob *job);

// What the page queue notes.
void jobGetQueueInfo(const STjob *job, STjobQueueInfo *queueInfo);
void jobSetCopies(STjob *job, int jobCopies);
void jobPageQueued(STjob *job, int queueCopies, int collatedFlag, int duplexedFlag);
void jobSideLaunched(STjob *job);
void jobSideFlushed(STjob *job);
void jobSidePrinted(STjob *job);
void jobSideComplete(STjob *job);
int jobInQueue(const STjob *job);           // a side is neither printed nor flushed
int jobSidesOutstanding(const STjob *job);  // a side is not complete
void jobPrintQueueInfo(const STjob *job);
