#include "interpreter/languages/sniffer/sniffer.h"

#include <algorithm>
#include <cstring>

#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/sniffer/flusher.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

struct snifferContext {
    int count;  // bytes in the buffer
    char buffer[SNIFF_LENGTH];
    const char *result;       // the chosen pipeline, null until decided
    const char *defaultName;  // of the pipeline for data that nobody claims
    int personality;
};

// Where the previous job began. When the next one begins there too, no language moved the channel.
struct {
    const IOchannel *channel;
    std::uint32_t position;
} last;

bool is_result(int result)
{
    return result >= SNIFF_FAILURE && result <= SNIFF_SUCCESS;
}

const char *default_name_for(int personality, const IOchannel *channel)
{
    switch (personality) {
    case OMpersonality::HEXTRACE:
    case OMpersonality::PCL:
        return "PCL5";
    case OMpersonality::PDFEM:
        return "PDFEM";
    case OMpersonality::POSTSCRIPT:
        return "PS";
    }
    return channelPersonalityName(channel);
}

// Whether a job may be in that language while the options demand this personality.
bool is_allowed(const char *name, int personality)
{
    bool is_pcl = !std::strcmp(name, "PCL5");
    bool is_ps = !std::strcmp(name, "PS");
    switch (personality) {
    case OMpersonality::PDFEM:
        return !is_pcl && !is_ps;
    case OMpersonality::POSTSCRIPT:
        return !is_pcl;
    case OMpersonality::HEXTRACE:
        return !is_ps;
    }
    return true;
}

int sniff_as(const char *name, STnodeSniff sniff, const snifferContext &context, const char **end)
{
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_ATTEMPTS, "snifferProcessData sniff %s :%.*s:\n", name,
             std::min(context.count, 20), context.buffer);
    int result = sniff(context.buffer, context.count, end);
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_ATTEMPTS, "snifferProcessData result from %s: %s%dbytes\n",
             name, snifferResultName(result), static_cast<int>(*end - context.buffer));
    if (!is_result(result)) {
        DBGwarn(DBG, "snifferProcessData unknown result from %s\n", name);
        DBGstop();
    }
    return result;
}

void trace_best_result(const char *best, int length, bool is_final)
{
    if (!best)
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_BEST, "snifferProcessData best result%s: %s\n",
                 is_final ? "" : " so far", "none");
    else if (is_final)
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_BEST, "snifferProcessData best result: %s %s%dbytes\n",
                 best, snifferResultName(SNIFF_SUCCESS), length);
    else
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_BEST,
                 "snifferProcessData best result so far %s: %s%dbytes\n", best,
                 snifferResultName(SNIFF_SUCCESS), length);
}

// The language that claims the data earliest. Without one, the default language wins when it is the
// only one that is still undecided. Otherwise null: more data may help.
const char *snifferProcessData(const snifferContext &context)
{
    DBGassert(context.count > 0);
    const char *best = nullptr;
    const char *best_end = context.buffer + context.count + 1;
    bool default_is_unsure = false;
    bool other_is_unsure = false;

    const char *name;
    STnodeSniff sniff;
    for (STnodeType *nodeType = nodeTypeNextSniffer(nodeTypeFirst(), &name, &sniff); sniff;
         nodeType = nodeTypeNextSniffer(nodeType, &name, &sniff)) {
        if (!is_allowed(name, context.personality)) {
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_ATTEMPTS,
                     "snifferProcessData sniffing to %s is not allowed\n", name);
            continue;
        }
        const char *end = context.buffer;
        int result = sniff_as(name, sniff, context, &end);
        if (result == SNIFF_SUCCESS && end < best_end) {
            best = name;
            best_end = end;
        } else if (result == SNIFF_UNKNOWN) {
            bool is_default = !std::strcmp(name, context.defaultName);
            default_is_unsure |= is_default;
            other_is_unsure |= !is_default;
        }
        trace_best_result(best, best_end - context.buffer, false);
    }
    trace_best_result(best, best_end - context.buffer, true);
    if (!best && default_is_unsure && !other_is_unsure)
        best = context.defaultName;
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_DECISION, "snifferOnline: snifferProcessData: %s\n",
             snifferResultName(best ? SNIFF_SUCCESS : SNIFF_UNKNOWN));
    return best;
}

// Reads until a language is found, the buffer is full or the input ends. Returns the event that
// ends the job.
int collect(STnode *node, const STjob *job, snifferContext *context)
{
    while (context->count < SNIFF_LENGTH) {
        const std::uint8_t *data;
        int available = inputBlocking(node, &data, jobGetInputTimeout(job));
        if (available < 0) {
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "snifferOnline: input %s\n",
                     STeventName(available));
            return available == NODE_INPUT_TIMEOUT ? NODE_EOJ_NORMAL : available;
        }
        int copied = std::min(available, SNIFF_LENGTH - context->count);
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT,
                 context->count ? "snifferOnline: input again %d/%d\n"
                                : "snifferOnline: input %d/%d\n",
                 copied, context->count);
        std::copy_n(data, copied, context->buffer + context->count);
        context->count += copied;
        context->result = snifferProcessData(*context);
        if (context->result)
            return NODE_EOJ_NORMAL;
    }
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT,
             "snifferOnline: no success but SNIFF_LENGTH reached or exceeded\n");
    return NODE_EOJ_NORMAL;
}

// Chooses the pipeline. When the last job consumed nothing, the flusher gets this one and drops a
// byte, so that the same data isn't sniffed for ever.
void decide(const IOchannel *channel, snifferContext *context)
{
    if (!context->result) {
        context->result = context->defaultName;
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_DECISION,
                 "snifferOnline: use snGetDefaultInterpreter: %s on %s [%d]\n", context->result,
                 channel->name, channel->bytesConsumed);
    }
    bool is_stuck = last.channel == channel && last.position == channel->bytesConsumed;
    if (is_stuck) {
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_DECISION,
                 "snifferOnline: avoid infinite loop: use %s, %d on %s\n", "FLUSHER", last.position,
                 channel->name);
        context->result = "FLUSHER";
    }
    last = {is_stuck ? nullptr : channel, channel->bytesConsumed};
}

int snifferOnline(STnode *node, STjob *job, snifferContext *context)
{
    int result = NODE_RUN;
    while (result == NODE_RUN) {
        if (!inputOnline(node)) {
            result = nodeOffline(node);
            continue;
        }
        context->count = 0;
        context->result = nullptr;
        result = collect(node, job, context);
        inputConsume(node, NODE_CONSUME_RESET);
        if (result == NODE_INPUT_OFFLINE) {
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "snifferOnline %s\n", STeventName(result));
            result = NODE_RUN;
        }
    }
    decide(job->input, context);
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "snifferOnline returning %s\n", STeventName(result));
    return result;
}

// Finds the job's language and requests a job for it. Returns the end of this one.
int sniff_job(STnode *node, STjob *job)
{
    DBGassert(!jobValidate(job));
    IOchannel *input = jobGetInputChannel(job);
    DBGassert(!channelValidate(input));
    PJLendAbandonedJob(node);
    OMSetCurrentEnum(OMPERSONALITY, OMSYSTEM, OMGetDefaultEnum(OMPERSONALITY, OMSYSTEM));
    snifferContext context{};
    context.personality = OMGetCurrentEnum(OMPERSONALITY, OMSYSTEM);
    context.defaultName = default_name_for(context.personality, input);
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_EVENTS, "sniffer: personality %s\n",
             OMEnumName(OMPERSONALITY, OMSYSTEM, context.personality));

    int result = nodeEndOfJob(snifferOnline(node, job, &context));
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_EVENTS, "sniffer: snifferProcess: %s\n",
             STeventName(result));
    DBGprint(DBGJOBS, JOB_TRACE_LIFE, "sniffer: %s, input channel %s\n", context.result,
             input->name);
    STjob *next = jobCreateRequest(SNIFFED_TO, context.result, input);
    if (!next) {
        stReportOutOfMemory(node, job);
        return NODE_EOJ_FLUSH;
    }
    int error = nodeSendControl(node, NODE_JOB_REQUEST, next);
    DBGassert(!error);
    return result;
}

void report_memory(const char *label)
{
    if (DBGmemoryMask() & DBGMEM_SNIFFER)
        BIOSprintf("%s%d available\n", label,
                   static_cast<int>(bitfieldPoolSize() - bitfieldBytesInUse()));
}

int answer_to(STnode *node, int event, void *detail)
{
    if (event == NODE_START_JOB)
        return sniff_job(node, static_cast<STjob *>(detail));
    if (event == NODE_INITIALIZE)
        report_memory("sniffer: ");
    else if (event == NODE_DEINITIALIZE)
        report_memory("sniffer: deinitialized ");
    return nodeUsualAnswer(node, event);
}

int sniffer(STnode *node)
{
    return nodeServe(node, answer_to);
}

}  // namespace

const char *snifferResultName(int result)
{
    constexpr const char *names[] = {"FAILURE", "UNKNOWN", "SUCCESS"};
    return is_result(result) ? names[result - SNIFF_FAILURE] : "(CODE BUG)";
}

int installsniffer()
{
    last = {};
    return pipelineInstall(nodeTypeCreate("SNIFFER", sniffer, nullptr, nullptr,
                                          {.stackSize = NODE_USUAL_STACK_SIZE, .priority = 29}));
}
