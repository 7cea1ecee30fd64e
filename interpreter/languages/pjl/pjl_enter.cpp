// The ENTER LANGUAGE command: the rest of the input goes to another language.
#include <cstring>
#include <iterator>

#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_commands.h"
#include "interpreter/languages/pjl/pjl_node.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

struct language {
    std::string_view name;
    const char *pipeline;
    const char *channel = nullptr;  // null: the job's own
    int pcl_mode = 0;               // OMpclMode; 0: as it is
    int personality = 0;            // OMpersonality; 0: as it is
};

// The beginning of a name selects it; the first that matches counts.
constexpr language languages[] = {
    {"PCL", "PCL5", nullptr, OMpclMode::PCL, OMpersonality::PCL},
    {"HEX", "PCL5", nullptr, OMpclMode::HEX, OMpersonality::PCL},
    {"POSTSCRIPT", "PS", nullptr, 0, OMpersonality::POSTSCRIPT},
    {"PDF", "PS", nullptr, 0, OMpersonality::PDFEM},
    {"BRIVAN", "BRIVAN", nullptr, 0, OMpersonality::APPL},
    {"QASOCKET", "QA", "SOCKET", 0, 0},
    {"PCLXL", "PCLXL", nullptr, 0, OMpersonality::PCLXL},
};

// Any other name is that of a pipeline.
language language_of(const PJLtoken &value)
{
    for (const language &known : languages)
        if (known.name.starts_with(value.view()))
            return known;
    constexpr std::size_t longest_name = 32;
    static char other[longest_name + 1];
    other[value.view().copy(other, longest_name)] = '\0';
    return {.name = other, .pipeline = other};
}

int enter(STnode *node, const language &wanted)
{
    IOchannel *channel = wanted.channel ? channelFindByName(wanted.channel) : PJLinputChannel(node);
    if (!channel) {
        PJLtrace("PJLenterCMD: cannot find channel: %s\n", wanted.channel);
        return PJL_UNSUPPORTED_LANGUAGE;
    }
    const STpipelineType *pipeline = pipelineTypeFindByName(wanted.pipeline);
    if (!pipeline) {
        PJLtrace("PJLenterCMD: cannot find pipeline: %s\n", wanted.pipeline);
        return PJL_UNSUPPORTED_LANGUAGE;
    }
    STjob *job = jobCreateRequest("enter language", pipeline->name, channel);
    if (!job) {
        // Without the flusher, the sniffer would give the language's data to PCL 5 as text.
        stReportOutOfMemory(node, nodeGetJob(node));
        stRequestFlusher(nodeGetJob(node));
        return PJL_GENERAL;
    }
    if (wanted.pcl_mode)
        OMSetCurrentEnum(OMPCLMODE, OMHPPCL4, wanted.pcl_mode);
    if (wanted.personality) {
        OMSetCurrentEnum(OMPERSONALITY, OMSYSTEM, wanted.personality);
        channel->inputTimeout = PJLjobInputTimeout();
        jobSetInputTimeout(job, channel->inputTimeout);
    }
    int error = nodeSendControl(node, NODE_JOB_REQUEST, job);
    DBGassert(!error);
    return PJL_OK;
}

}  // namespace

int PJLenterCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    int error = PJL_UNKNOWN_OPTION;
    if (parameters[0].is("LANGUAGE"))
        error = enter(node, language_of(parameters[1]));
    if (error)
        PJLerrorMsg(node, error);
    if (error == PJL_UNKNOWN_OPTION)
        PJLerrorMsg(node, PJL_OPTION_MISSING);
    return 0;
}
