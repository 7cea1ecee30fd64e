#include "interpreter/languages/sniffer/flusher.h"

#include <cstring>
#include <utility>

#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/sniffer/sniffer.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"

namespace {

constexpr char ps_end_of_job = '\x04';

class end_mark_finder {
public:
    explicit end_mark_finder(flushMode mode) : mode(mode) {}

    // The name of the end mark that this byte completes, or null.
    const char *take(std::uint8_t byte)
    {
        bool follows_escape = std::exchange(previous, byte) == ESC;
        if (mode == FLUSH_PS && byte == ps_end_of_job)
            return "ps";
        if (mode == FLUSH_PCL && follows_escape && byte == 'E')
            return "pcl";
        return exit_language.take(byte) ? "uel" : nullptr;
    }

private:
    flushMode mode;
    std::uint8_t previous = 0;
    UELfinder exit_language;
};

// For the trace, where FLUSH_ONE_BYTE has the name of FLUSH_PS.
const char *mode_name(flushMode mode)
{
    if (mode == FLUSH_PCL)
        return "pcl";
    return mode == FLUSH_EOJ ? "flush eoj" : "ps";
}

int flush_one_byte(STnode *node, std::uint32_t timeout)
{
    const std::uint8_t *data;
    int available = inputBlocking(node, &data, timeout);
    if (available < 0)
        return available;
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnlineOneByte: input %d bytes\n", available);
    inputConsume(node, 1);
    inputConsume(node, NODE_CONSUME_RESET);
    return NODE_EOJ_NORMAL;
}

flushMode mode_of(const char *job_name)
{
    if (!std::strcmp(job_name, SNIFFED_TO))
        return FLUSH_ONE_BYTE;
    if (!std::strcmp(job_name, "PCL5"))
        return FLUSH_PCL;
    return std::strcmp(job_name, "PS") ? FLUSH_EOJ : FLUSH_PS;
}

int flusherProcess(STnode *node, STjob *job)
{
    DBGassert(!jobValidate(job));
    DBGassert(!channelValidate(job->input));
    int result = NODE_RUN;
    while (result == NODE_RUN) {
        if (!inputOnline(node)) {
            result = nodeOffline(node);
            continue;
        }
        flushMode mode = mode_of(jobGetName(job));
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: namePipeline: %s\n",
                 job->namePipeline);
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: name: %s\n", jobGetName(job));
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: %s: %s\n", mode_name(mode),
                 jobGetName(job));
        result = mode == FLUSH_ONE_BYTE ? flush_one_byte(node, jobGetInputTimeout(job))
                                        : flusherOnline(node, jobGetInputTimeout(job), mode);
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT,
                 mode == FLUSH_ONE_BYTE ? "flusherOnlineOneByte: returning %s\n"
                                        : "flusherOnline: returning %s\n",
                 STeventName(result));
        if (result == NODE_INPUT_OFFLINE)
            result = NODE_RUN;
    }
    DBGprint(DBGSNIFFER, SNIFFER_TRACE_EVENTS, "flusherProcess: %s\n", STeventName(result));
    return result;
}

int flusherStart(STnode *node)
{
    return nodeServe(node, [](STnode *flusher, int event, void *detail) {
        return event == NODE_START_JOB
                   ? nodeEndOfJob(flusherProcess(flusher, static_cast<STjob *>(detail)))
                   : nodeUsualAnswer(flusher, event);
    });
}

}  // namespace

int flusherOnline(STnode *node, std::uint32_t timeout, flushMode mode)
{
    end_mark_finder finder(mode);
    for (;;) {
        const std::uint8_t *data;
        int available = inputBlocking(node, &data, timeout);
        DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: input %d\n", available);
        if (available < 0) {
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: input %s\n",
                     STeventName(available));
            inputConsume(node, NODE_CONSUME_RESET);
            return available;
        }

        int examined = 0;
        const char *end_mark = nullptr;
        while (!end_mark && examined < available)
            end_mark = finder.take(data[examined++]);
        inputConsume(node, examined);
        if (end_mark) {
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: %s%s\n", end_mark,
                     std::strcmp(end_mark, "uel") ? " eoj" : "");
            DBGprint(DBGSNIFFER, SNIFFER_TRACE_INPUT, "flusherOnline: consume %s %d\n", end_mark,
                     examined);
            inputConsume(node, NODE_CONSUME_RESET);
            return NODE_EOJ_NORMAL;
        }
    }
}

int flusherInstall()
{
    return pipelineInstall(
        nodeTypeCreate("FLUSHER", flusherStart, nullptr, nullptr,
                       {.stackSize = NODE_USUAL_STACK_SIZE, .priority = NODE_LANGUAGE_PRIORITY}));
}
