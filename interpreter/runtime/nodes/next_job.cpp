// The choice of the next job, and its run.

#include <cstring>

#include "interpreter/output/drivers/od.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/state.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/time/timer.h"

namespace {

// Pauses between two looks at the channels, without and with a time limit, in ticks of 10 ms.
constexpr std::uint32_t endless_wait_poll_ticks = 1;
constexpr std::uint32_t limited_wait_poll_ticks = 10;

// The pause before a job that found no memory is tried again. It lets others run.
constexpr std::uint32_t memory_retry_ticks = 1;

// 0 with the first channel that has data; waits for one as long as the options say.
int wait_for_channel(IOchannel **channel)
{
    std::uint32_t limit = 1000u * OMGetCurrentInt(OMINPUTTIMEOUT, OMSYSTEM);
    bool endless = stState.forever || limit == 0;
    std::uint32_t start = timerNow();
    while (channelFindNext(channel)) {
        if (!endless && timerElapsed(timerNow(), start) >= limit) {
            DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "stDoNextJob: no channel with data \n");
            return ST_NO_DATA;
        }
        timerSleep(endless ? endless_wait_poll_ticks : limited_wait_poll_ticks);
    }
    DBGassert(!channelValidate(*channel));
    DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "stDoNextJob: channel with data %s\n",
             (*channel)->name);
    return 0;
}

STjob *request_job_for(IOchannel *channel, const char *namePipeline)
{
    STjob *job = jobCreateRequest("running", namePipeline, channel);
    if (!job) {
        DBGwarn(DBGSTATEMANAGER, "stDoNextJob: cannot create job %s %s\n", "running", namePipeline);
        return nullptr;
    }
    int error = jobRequest(job);
    DBGassert(!error);
    return job;
}

STpipeline *pipeline_for(STpipelineType *pipelineType)
{
    if (STpipeline *pipeline = pipelineFindByType(pipelineType))
        return pipeline;
    if (STpipeline *pipeline = pipelineCreate(pipelineType))
        return pipeline;
    pipelinePurgeSleeping();
    return pipelineCreate(pipelineType);
}

bool is_for(const STjob *job, const char *namePipeline)
{
    return job && !std::strcmp(job->namePipeline, namePipeline);
}

}  // namespace

int stDoNextJob(const char *namePipeline)
{
    DBGassert(namePipeline);
    STjob *job = jobFirstRequested();
    if (job) {
        DBGprint(DBGSTATEMANAGER, ST_TRACE_STEPS, "stDoNextJob: found requested job %s %s\n",
                 job->name, job->namePipeline);
    } else {
        IOchannel *channel;
        if (int error = wait_for_channel(&channel))
            return error;
        job = request_job_for(channel, namePipeline);
        if (!job) {
            timerSleep(memory_retry_ticks);
            return ST_NO_MEMORY;
        }
    }
    DBGassert(!job->driver || !ODValidateDriver(job->driver));

    // Jobs may ask for a language that this printer doesn't have.
    STpipelineType *pipelineType = pipelineTypeFindByName(job->namePipeline);
    if (!pipelineType) {
        stRequestFlusher(job);
        jobDelete(job);
        return 0;
    }
    STpipeline *pipeline = pipeline_for(pipelineType);
    if (!pipeline) {
        timerSleep(memory_retry_ticks);
        return ST_NO_MEMORY;
    }
    STnode *node = pipelineFirstNode(pipeline);
    DBGassert(!nodeValidate(node));
    DBGprint(DBGSTATEMANAGER, ST_TRACE_JOBS, "stDoNextJob: job start %s %s [%u] {%s}\n", job->name,
             job->namePipeline, job->id, pipelineStatusName(pipeline));
    stPush(node, NODE_START_JOB, job);  // the one pushed last comes first
    stPush(node, NODE_INITIALIZE, nullptr);
    nodeInitialize(node);
    if (node->status != NODE_STATUS_SLEEPING)
        pipelineDelete(pipeline, 0);
    return 0;
}

void stChooseNext(STnode *node, int *event, void **detail)
{
    *event = NODE_DEINITIALIZE;
    *detail = nullptr;
    for (;;) {
        if (!jobFirstRequested() && stDoNextJob(stState.namePipeline))
            return;
        STjob *job = jobFirstRequested();
        if (is_for(job, node->pipeline->name)) {
            *event = NODE_START_JOB;
            *detail = job;
            return;
        }

        // PJL between two jobs of a language is no reason to give up the language's state, but for
        // PCL 5, which starts afresh.
        bool runs_pjl = is_for(job, "PJL") && std::strcmp(node->pipeline->name, "PCL5") != 0 &&
                        !pipelineFindByType(pipelineTypeFindByName("PJL"));
        if (!runs_pjl || stDoNextJob("PJL"))
            return;
    }
}
