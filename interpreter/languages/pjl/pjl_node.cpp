#include "interpreter/languages/pjl/pjl_node.h"

#include <algorithm>
#include <string_view>

#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/pjl/pjl_commands.h"
#include "interpreter/languages/pjl/pjl_files.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/languages/pjl/pjl_variables.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// A PJL JOB waits ten times as long for input as other jobs do, but at least five minutes.
constexpr int job_timeout_factor = 10;
constexpr std::int32_t shortest_job_timeout = 300000;  // ms

bool is_space_or_line_end(char c)
{
    return c == '\r' || c == '\n' || c == ' ';
}

// What may stand between two languages.
bool is_filler(char c)
{
    return is_space_or_line_end(c) || c == '\0';
}

// The result of a step that ends without an event, so that the job goes on.
constexpr int no_event = 0;

// Maps the forms of the end of input to the event that ends the job.
int end_of_input(int event)
{
    bool is_end = event == NODE_INPUT_END_CHANNEL || event == NODE_INPUT_TIMEOUT ||
                  event == NODE_INPUT_OFFLINE;
    return is_end ? event : int{NODE_INPUT_EOJ};
}

int read(STnode *node, const char *&data)
{
    const std::uint8_t *bytes;
    int count = inputBlocking(node, &bytes, jobGetInputTimeout(nodeGetJob(node)));
    DBGassert(count != 0);
    data = reinterpret_cast<const char *>(bytes);
    return count > 0 ? count : end_of_input(count);
}

// Consumes and goes back to the first byte that is left.
void consume(STnode *node, int count)
{
    inputConsume(node, count);
    inputConsume(node, NODE_CONSUME_RESET);
}

// Between the languages: UELs and fillers, which may be spread over any number of reads.
class skipper {
public:
    explicit skipper(STnode *node) : node(node) {}

    // Returns no_event at what may be the first PJL line, or the event that ends the job.
    int run()
    {
        for (;;) {
            const char *data;
            int count = read(node, data);
            if (count < 0)
                return count;
            for (int i = 0; i < count; ++i) {
                step next = follow(data[i]);
                if (next == step::more)
                    continue;
                if (next != step::uel)
                    return end(next);
                skip(fillers + static_cast<int>(UEL.size()));
                if (!PJLinputChannel(node)->inJob)
                    PJLstartEnvironment(node);
                break;
            }
            if (!matched && fillers)
                skip(fillers);
        }
    }

private:
    enum class step { more, uel, line, other };

    step follow(char c)
    {
        if (!matched) {
            if (is_filler(c)) {
                ++fillers;
                return step::more;
            }
            wanted = c == PJLmarker[0] ? PJLmarker : UEL;
        }
        if (c != wanted[matched])
            return step::other;
        if (++matched < wanted.size())
            return step::more;
        return wanted == UEL ? step::uel : step::line;
    }

    void skip(int count)
    {
        consume(node, count);
        has_skipped = true;
        fillers = 0;
        matched = 0;
    }

    int end(step last)
    {
        consume(node, last == step::line ? fillers : 0);
        return last == step::line || has_skipped ? no_event : int{NODE_EOJ_NORMAL};
    }

    STnode *node;
    bool has_skipped = false;
    int fillers = 0;
    std::string_view wanted;
    std::size_t matched = 0;
};

// Reads one line, consuming it as soon as it is certain to be PJL: a line may be longer than the
// channel's buffer, and an endless one belongs to no other language.
class line_reader {
public:
    line_reader(STnode *node, PJLLineBuffer &line) : node(node), line(line) { line.length = 0; }

    int run()
    {
        for (;;) {
            const char *data;
            int count = read(node, data);
            if (count < 0)
                return count;
            int used = 0;
            while (used < count && !is_complete)
                used += take(data[used]);
            unconsumed += used;
            if (!may_be_pjl())
                return NODE_EOJ_NORMAL;
            if (is_complete || is_pjl()) {
                consume(node, unconsumed);
                unconsumed = 0;
            }
            if (is_complete)
                return no_event;
        }
    }

private:
    // Returns how many bytes the character takes: an ESC ends the line but belongs to what follows.
    int take(char c)
    {
        bool is_escape = c == ESC && line.length > 0;
        is_complete = is_escape || c == '\n';
        if (is_complete)
            line.text[line.length++] = '\n';
        else if (line.length < PJLmaxLine)
            line.text[line.length++] = c;
        line.text[line.length] = '\0';
        return is_escape ? 0 : 1;
    }

    std::string_view text() const { return {line.text, static_cast<std::size_t>(line.length)}; }

    bool is_pjl() const { return text().starts_with("@PJL ") || text().starts_with("@PJL\t"); }

    bool may_be_pjl() const
    {
        if (is_complete)
            return PJLisPJLLine(text());
        return is_pjl() || PJLmarker.starts_with(text()) || text() == "@PJL\r";
    }

    STnode *node;
    PJLLineBuffer &line;
    bool is_complete = false;
    int unconsumed = 0;
};

int read_and_interpret_lines(STnode *node, PJLLineBuffer &line)
{
    for (;;) {
        if (line.messagePending || !inputOnline(node)) {
            int answer = nodeOffline(node);
            if (answer != NODE_RUN)
                return answer;
            line.messagePending = false;
        }
        if (int event = line_reader(node, line).run())
            return event;
        PJLnextAction next = PJLinterpretLine(node, line.text, line.length);
        if (next == PJL_Exit) {
            PJLtrace("PJLProcessPJL exiting as function of command\n");
            return NODE_EOJ_NORMAL;
        }
        if (next != PJL_Continue)
            PJLFSDownload(node, next == PJL_DownloadStore);
    }
}

int PJLProcess(STnode *node)
{
    PJLLineBuffer line;
    nodeSetPjlContext(node, &line);
    int event;
    do {
        event = skipper(node).run();
        if (event == no_event)
            event = read_and_interpret_lines(node, line);
        inputConsume(node, NODE_CONSUME_RESET);
        if (event == NODE_INPUT_OFFLINE)
            event = nodeOffline(node);
    } while (event == NODE_RUN);
    nodeSetPjlContext(node, nullptr);
    outputNonBlocking(node, nullptr, event);
    PJLtrace("PJLProcess returning %s\n", nodeEventString(event));
    return event;
}

int answer_to(STnode *node, int event, void *detail)
{
    if (event == NODE_START_JOB) {
        DBGassert(!jobValidate(static_cast<STjob *>(detail)));
        return PJLProcess(node);
    }
    // Until PJL names a render model, that of PCL counts.
    if (event == NODE_INITIALIZE)
        OMSetCurrentEnum(PJLRENDERMODEL, OMSYSTEM, OMrenderModel::NONE);
    return nodeUsualAnswer(node, event);
}

int PJLStart(STnode *node)
{
    return nodeServe(node, answer_to);
}

// The time-out that the options have, multiplied by a factor, in ms.
std::int32_t option_timeout(int factor)
{
    std::int64_t ms = std::int64_t{OMGetCurrentInt(OMINPUTTIMEOUT, OMSYSTEM)} * 1000 * factor;
    return static_cast<std::int32_t>(std::min<std::int64_t>(ms, INT32_MAX));
}

}  // namespace

PJLLineBuffer &PJLcurrentLine(STnode *node)
{
    return *static_cast<PJLLineBuffer *>(nodeGetPjlContext(node));
}

const char *PJLrestOfLine(STnode *node)
{
    return PJLcurrentLine(node).text + PJLmarker.size();
}

IOchannel *PJLinputChannel(STnode *node)
{
    return jobGetInputChannel(nodeGetJob(node));
}

std::int32_t PJLjobInputTimeout()
{
    return std::max(option_timeout(job_timeout_factor), shortest_job_timeout);
}

void PJLstartEnvironment(STnode *node)
{
    PJLReset();
    PJLlockDefaults();
    IOchannel *channel = PJLinputChannel(node);
    channel->inputTimeout = option_timeout(1);
    jobSetInputTimeout(nodeGetJob(node), channel->inputTimeout);
}

int PJLSniff(const char *data, int length, const char **next)
{
    const char *end = data + length, *at = data;
    while (end - at >= static_cast<int>(UEL.size())) {
        // Data that begins with a NUL is left to the other languages.
        if (is_space_or_line_end(*at)) {
            ++at;
            continue;
        }
        std::string_view text(at, end - at);
        if (text.starts_with(UEL)) {
            *next = at + UEL.size();
            return SNIFF_SUCCESS;
        }
        if (text.starts_with("@PJL ")) {
            PJLtrace("PJLSniff: this job does not begin with UEL but \"@PJL \". Though, we will "
                     "assume sniffed PJL.\n");
            *next = data;
            return SNIFF_SUCCESS;
        }
        *next = end;
        return SNIFF_FAILURE;
    }
    PJLtrace("PJLSniff not enough characters %d \n", length);
    *next = end;
    return SNIFF_UNKNOWN;
}

int PJLInstall()
{
    PJLstatusPrologue();
    STnodeType *nodeType =
        nodeTypeCreate("PJL", PJLStart, nullptr, PJLSniff,
                       {.stackSize = NODE_USUAL_STACK_SIZE, .priority = NODE_LANGUAGE_PRIORITY});
    if (int error = pipelineInstall(nodeType))
        return error;
    return eventInstallHandler(STPJLHandleEvent, "PJL");
}
