#include "interpreter/runtime/nodes/job.h"

#include <cstdio>

#include "interpreter/output/drivers/od.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/records/list.h"
#include "interpreter/runtime/time/timer.h"

namespace {

STjob *jobs;
std::uint32_t next_id;

void jobSetChannels(STjob *job, IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "jobSetChannels: of job: %s to %s %s %s %s\n", job->name,
             channel->name, channel->name, channel->name, channel->name);
    job->input = job->output = job->qa = job->debug = channel;
}

// Bytes that went through the job's channels since they were opened.
std::uint32_t input_total(const STjob *job)
{
    return job->input ? job->input->bytesConsumed : 0;
}

std::uint32_t output_total(const STjob *job)
{
    return job->output ? job->output->bytesProduced : 0;
}

void delete_ended_job(STjob *job)
{
    void *id = STdetailOf(job->id);
    jobDelete(job);
    eventPost(NODE_JOB_ENDED, id, __FILE__, __LINE__);
}

IOchannel *get_channel(const char *operation, const STjob *job, IOchannel *channel)
{
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "%s, job: %s, channel: %s\n", operation, job->name,
             channel ? channel->name : "none");
    return channel;
}

}  // namespace

int jobPrologue()
{
    jobs = nullptr;
    next_id = 0;
    return 0;
}

int jobEpilogue()
{
    while (STjob *job = jobs) {
        if (!job->permanent)
            DBGwarn(DBGJOBS, "jobEpilogue: unexpected job remains: %s %s [%u]\n", job->name,
                    job->namePipeline, job->id);
        job->permanent = 0;
        jobDelete(job);
    }
    return 0;
}

STjob *jobCreate(const char *name, const char *namePipeline)
{
    auto *job = bitfieldNew<STjob>();
    if (!job)
        return nullptr;
    job->id = next_id++;
    job->status = JOB_CREATED;
    job->name = name;
    job->namePipeline = namePipeline;
    job->inputTimeout = 1000u * OMGetCurrentInt(OMINPUTTIMEOUT, OMSYSTEM);
    listAppend(jobs, job);
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "jobCreate: %p, %s %s [%u]\n", static_cast<void *>(job), name,
             namePipeline, job->id);
    return job;
}

STjob *jobCreateRequest(const char *name, const char *namePipeline, IOchannel *channel)
{
    STjob *job = jobCreate(name, namePipeline);
    if (job)
        jobAssignRequest(job, name, namePipeline, channel, 0);
    else
        DBGwarn(DBGJOBS, "jobCreateRequest: cannot jobCreate %s %s\n", name, namePipeline);
    return job;
}

void jobAssignRequest(STjob *job, const char *name, const char *namePipeline, IOchannel *channel,
                      int driver)
{
    DBGassert(!jobValidate(job));
    DBGassert(name);
    DBGassert(namePipeline);
    DBGassert(job->status == JOB_CREATED);
    if (!driver)
        driver = ODGetDriver();
    DBGassert(!ODValidateDriver(driver));
    DBGprint(DBGJOBS, JOB_TRACE_REQUESTS, "jobAssignRequest: %s %s [%u]\n", name, namePipeline,
             job->id);
    job->name = name;
    job->namePipeline = namePipeline;
    job->driver = driver;
    if (!channel)
        return;
    jobSetChannels(job, channel);
    if (channel->inputTimeout)
        job->inputTimeout = channel->inputTimeout;
}

int jobRequest(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "jobRequest: %p, %s %s [%u] {%s}\n", static_cast<void *>(job),
             job->name, job->namePipeline, job->id, jobStatusName(job->status));
    if (job->status != JOB_CREATED && job->status != JOB_REQUESTED) {
        DBGwarn(DBGJOBS, "jobRequest: %p, %s %s [%u] bad status {%s}\n", static_cast<void *>(job),
                job->name, job->namePipeline, job->id, jobStatusName(job->status));
        return 1;
    }
    job->status = JOB_REQUESTED;
    return 0;
}

int jobRun(STjob *job, STpipeline *pipeline)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "jobRun: %p, %s %s [%u] {%s}\n", static_cast<void *>(job),
             job->name, job->namePipeline, job->id, jobStatusName(job->status));
    if (job->status != JOB_REQUESTED)
        return 1;
    job->startTime = timerNow();
    job->status = JOB_RUNNING;
    job->pipeline = pipeline;
    job->inputBytes = input_total(job);
    job->outputBytes = output_total(job);
    return 0;
}

void jobEndRunning(STjob *job, int reason)
{
    DBGassert(!jobValidate(job));
    DBGassert(job->status == JOB_RUNNING);
    job->inputBytes = input_total(job) - job->inputBytes;
    job->outputBytes = output_total(job) - job->outputBytes;
    if (jobSidesOutstanding(job)) {
        job->status = JOB_PRINTING;
    } else {
        jobSetEndTime(job);
        job->status = JOB_ENDED;
    }
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "jobEndRunning: %p, %s %s {%s}, %s\n",
             static_cast<void *>(job), job->name, job->namePipeline, jobStatusName(job->status),
             STeventName(reason));
    if (job->status == JOB_ENDED)
        delete_ended_job(job);
}

void jobEndPrinting(STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "jobEndPrinting: %s %s {%s}\n", job->name,
             job->namePipeline, jobStatusName(job->status));
    if (job->status != JOB_PRINTING)
        return;
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "jobEndPrinting: %p, %s %s {%s} to {%s}\n",
             static_cast<void *>(job), job->name, job->namePipeline, jobStatusName(job->status),
             jobStatusName(JOB_ENDED));
    jobSetEndTime(job);
    job->status = JOB_ENDED;
    delete_ended_job(job);
}

int jobDelete(STjob *job)
{
    DBGassert(!jobValidate(job));
    if (job->permanent) {
        DBGprint(DBGJOBS, JOB_TRACE_KEPT, "jobDelete: %p, permanent not deleted: %s %s [%u]\n",
                 static_cast<void *>(job), job->name, job->namePipeline, job->id);
        job->status = JOB_CREATED;
        return 0;
    }
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "jobDelete: %p, %s %s [%u]\n", static_cast<void *>(job),
             job->name, job->namePipeline, job->id);
    bool job_found = listRemove(jobs, job);
    DBGassert(job_found);
    job->status = JOB_DELETED;
    bitfieldFree(job);
    return 0;
}

int jobValidate(const STjob *job)
{
    return job == nullptr;
}

IOchannel *jobGetInputChannel(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return get_channel("jobGetInputChannel", job, job->input);
}

IOchannel *jobGetOutputChannel(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return get_channel("jobGetOutputChannel", job, job->output);
}

IOchannel *jobGetQaChannel(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return get_channel("jobGetQaChannel", job, job->qa);
}

IOchannel *jobGetDebugChannel(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return get_channel("jobGetDebugChannel", job, job->debug);
}

int jobGetDriver(const STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGassert(!job->driver || !ODValidateDriver(job->driver));
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "jobGetDriver: %s, driver: %s\n", job->name,
             job->driver ? ODGetName(job->driver) : "none");
    return job->driver;
}

void jobSetDriver(STjob *job, int driver)
{
    DBGassert(!jobValidate(job));
    DBGassert(!driver || !ODValidateDriver(driver));
    DBGprint(DBGJOBS, JOB_TRACE_DETAILS, "jobSetDriver: %s, driver: %s\n", job->name,
             driver ? ODGetName(driver) : "none");
    job->driver = driver;
}

int jobGetStatus(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->status;
}

std::uint32_t jobGetId(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->id;
}

const char *jobGetName(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->name;
}

const char *jobGetPipelineName(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->namePipeline;
}

std::uint32_t jobGetInputTimeout(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return job->inputTimeout;
}

int jobSetInputTimeout(STjob *job, std::uint32_t milliseconds)
{
    DBGassert(!jobValidate(job));
    job->inputTimeout = milliseconds;
    return 0;
}

int jobSetPermanent(STjob *job, int permanent)
{
    DBGassert(!jobValidate(job));
    job->permanent = permanent;
    return 0;
}

void jobSetEndTime(STjob *job)
{
    DBGassert(!jobValidate(job));
    job->endTime = timerNow();
}

std::uint32_t jobGetElapsed(const STjob *job)
{
    DBGassert(!jobValidate(job));
    return timerElapsed(job->endTime ? job->endTime : timerNow(), job->startTime);
}

const char *jobStatusName(int status)
{
    static constexpr const char *names[] = {"CREATED", "REQUESTED", "RUNNING",
                                            "ENDED",   "PRINTING",  "DELETED"};
    static char text[32];
    if (status >= JOB_CREATED && status <= JOB_DELETED)
        return names[status - JOB_CREATED];
    std::snprintf(text, sizeof text, "unknown job status %d", status);
    return text;
}

STjob *jobFindByStatus(int status)
{
    for (STjob *job = jobs; job; job = job->next)
        if (job->status == status)
            return job;
    return nullptr;
}

STjob *jobFirstRequested()
{
    return jobFindByStatus(JOB_REQUESTED);
}

STjob *jobFirstRunning()
{
    return jobFindByStatus(JOB_RUNNING);
}

STjob *jobFirstPrinting()
{
    return jobFindByStatus(JOB_PRINTING);
}

int jobQueryPrint(const STjob *job)
{
    DBGassert(!jobValidate(job));
    const IOchannel *input = job->input;
    if (!input) {
        DBGwarn(DBGSTATEMANAGER, "jobQueryPrint: no channel associated with job \"%s\"\n",
                job->name);
        return 0;
    }
    int next = input->pagesCompleted + input->pageCounter + 1;
    return next < input->firstPage || (input->lastPage && input->lastPage < next);
}
