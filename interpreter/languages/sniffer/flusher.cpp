#include "interpreter/languages/sniffer/flusher.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"

namespace {

constexpr std::uint32_t trace_events = 0x40;
constexpr std::uint32_t trace_scan = 0x80;

constexpr char escape = '\x1b';
constexpr char ps_end_of_job = '\x04';
constexpr std::string_view uel_tail = "12345X";  // behind ESC % -
constexpr int uel_length = 9;

// The input that was delivered and isn't examined yet. What is left of older pieces, at most a
// universal exit language, was copied; the newest piece is read in place.
class flush_window {
public:
    int size() const { return leftover_size + pieceSize; }

    char operator[](int i) const
    {
        return i < leftover_size ? leftover[i] : piece[i - leftover_size];
    }

    void drop(int count)
    {
        int old = std::min(count, leftover_size);
        std::copy(leftover.begin() + old, leftover.begin() + leftover_size, leftover.begin());
        leftover_size -= old;
        piece += count - old;
        pieceSize -= count - old;
    }

    // What is still here must fit beside a universal exit language.
    void add(const std::uint8_t *data, int count)
    {
        std::copy_n(piece, pieceSize, leftover.begin() + leftover_size);
        leftover_size += pieceSize;
        piece = data;
        pieceSize = count;
    }

private:
    std::array<char, uel_length> leftover{};
    int leftover_size = 0;
    const std::uint8_t *piece = nullptr;
    int pieceSize = 0;
};

struct flush_step {
    int length;            // examined
    const char *end_mark;  // the language whose end mark these bytes are, or null
};

const char *mode_name(flushMode mode)
{
    return mode == FLUSH_PCL ? "pcl" : mode == FLUSH_EOJ ? "flush eoj" : "ps";
}

// Looks at the start of the window, which holds more than a universal exit language.
flush_step examine(const flush_window &window, flushMode mode)
{
    if (window[0] == ps_end_of_job && mode == FLUSH_PS)
        return {1, "ps"};
    if (window[0] != escape)
        return {1, nullptr};
    if (window[1] == 'E' && mode == FLUSH_PCL)
        return {2, "pcl"};
    if (window[1] != '%' || window[2] != '-')
        return {2, nullptr};
    int length = 3;
    for (char expected : uel_tail) {
        if (window[length] != expected)
            return {length, nullptr};
        ++length;
    }
    return {length, "uel"};
}

int flush_one_byte(STnode *node, std::uint32_t timeout)
{
    const std::uint8_t *data;
    int available = inputBlocking(node, &data, timeout);
    if (available < 0)
        return available;
    DBGprint(DBGSNIFFER, trace_scan, "flusherOnlineOneByte: input %d bytes\n", available);
    inputConsume(node, 1);
    inputConsume(node, NODE_CONSUME_RESET);
    return NODE_EOJ_NORMAL;
}

flushMode mode_of(const char *name_job)
{
    if (!std::strcmp(name_job, SNIFFED_TO))
        return FLUSH_ONE_BYTE;
    if (!std::strcmp(name_job, "PCL5"))
        return FLUSH_PCL;
    return std::strcmp(name_job, "PS") ? FLUSH_EOJ : FLUSH_PS;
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
        DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: namePipeline: %s\n", job->namePipeline);
        DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: name: %s\n", jobGetName(job));
        DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: %s: %s\n", mode_name(mode),
                 jobGetName(job));
        result = mode == FLUSH_ONE_BYTE ? flush_one_byte(node, jobGetInputTimeout(job))
                                        : flusherOnline(node, jobGetInputTimeout(job), mode);
        DBGprint(DBGSNIFFER, trace_scan,
                 mode == FLUSH_ONE_BYTE ? "flusherOnlineOneByte: returning %s\n"
                                        : "flusherOnline: returning %s\n",
                 STeventName(result));
        if (result == NODE_INPUT_OFFLINE)
            result = NODE_RUN;
    }
    DBGprint(DBGSNIFFER, trace_events, "flusherProcess: %s\n", STeventName(result));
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
    flush_window window;
    for (;;) {
        const std::uint8_t *data;
        int available = inputBlocking(node, &data, timeout);
        DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: input %d\n", available);
        if (available < 0) {
            DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: consume left %d\n", window.size());
            inputConsume(node, window.size());
            DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: input %s\n", STeventName(available));
            inputConsume(node, NODE_CONSUME_RESET);
            return available;
        }
        window.add(data, available);

        int examined = 0;
        const char *end_mark = nullptr;
        while (!end_mark && window.size() > uel_length) {
            flush_step step = examine(window, mode);
            window.drop(step.length);
            examined += step.length;
            end_mark = step.end_mark;
        }
        inputConsume(node, examined);
        if (end_mark) {
            DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: %s%s\n", end_mark,
                     std::strcmp(end_mark, "uel") ? " eoj" : "");
            DBGprint(DBGSNIFFER, trace_scan, "flusherOnline: consume %s %d\n", end_mark, examined);
            inputConsume(node, NODE_CONSUME_RESET);
            return NODE_EOJ_NORMAL;
        }
    }
}

int flusherInstall()
{
    return pipelineInstall(
        nodeTypeCreate("FLUSHER", flusherStart, nullptr, nullptr, 1, 0, 18000, 23));
}
