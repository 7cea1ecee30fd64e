#include "interpreter/sn/flusher.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "interpreter/dbg/dbg.h"
#include "interpreter/io/channel.h"
#include "interpreter/st/job.h"
#include "interpreter/st/node.h"
#include "interpreter/st/node_io.h"
#include "interpreter/st/pipeline.h"

namespace {

constexpr std::uint32_t traceEvents = 0x40;
constexpr std::uint32_t traceScan = 0x80;

constexpr char escape = '\x1b';
constexpr char psEndOfJob = '\x04';
constexpr std::string_view uelTail = "12345X";  // behind ESC % -
constexpr int uelLength = 9;

// The input that was delivered and isn't examined yet. What is left of older pieces, at most a
// universal exit language, was copied; the newest piece is read in place.
class flushWindow {
public:
    int size() const { return leftoverSize + pieceSize; }

    char operator[](int i) const
    {
        return i < leftoverSize ? leftover[i] : piece[i - leftoverSize];
    }

    void drop(int count)
    {
        int old = std::min(count, leftoverSize);
        std::copy(leftover.begin() + old, leftover.begin() + leftoverSize, leftover.begin());
        leftoverSize -= old;
        piece += count - old;
        pieceSize -= count - old;
    }

    // What is still here must fit beside a universal exit language.
    void add(const std::uint8_t *data, int count)
    {
        std::copy_n(piece, pieceSize, leftover.begin() + leftoverSize);
        leftoverSize += pieceSize;
        piece = data;
        pieceSize = count;
    }

private:
    std::array<char, uelLength> leftover{};
    int leftoverSize = 0;
    const std::uint8_t *piece = nullptr;
    int pieceSize = 0;
};

struct flushStep {
    int length;           // examined
    const char *endMark;  // that these bytes are, or null
};

// Looks at the start of the window, which holds more than a universal exit language.
flushStep examine(const flushWindow &window, flushMode mode)
{
    if (window[0] == psEndOfJob && mode == FLUSH_PS)
        return {1, "ps"};
    if (window[0] != escape)
        return {1, nullptr};
    if (window[1] == 'E' && mode == FLUSH_PCL)
        return {2, "pcl"};
    if (window[1] != '%' || window[2] != '-')
        return {2, nullptr};
    int length = 3;
    for (char expected : uelTail) {
        if (window[length] != expected)
            return {length, nullptr};
        ++length;
    }
    return {length, "uel"};
}

int flushOneByte(STnode *node, std::uint32_t timeout)
{
    const std::uint8_t *data;
    int available = inputBlocking(node, &data, timeout);
    if (available < 0)
        return available;
    DBGprint(DBGSNIFFER, traceScan, "flusherOnlineOneByte: input %d bytes\n", available);
    inputConsume(node, 1);
    inputConsume(node, NODE_CONSUME_RESET);
    return NODE_EOJ_NORMAL;
}

flushMode modeOf(const char *nameJob)
{
    if (!std::strcmp(nameJob, SNIFFED_TO))
        return FLUSH_ONE_BYTE;
    if (!std::strcmp(nameJob, "PCL5"))
        return FLUSH_PCL;
    return std::strcmp(nameJob, "PS") ? FLUSH_EOJ : FLUSH_PS;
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
        flushMode mode = modeOf(jobGetName(job));
        DBGprint(DBGSNIFFER, traceScan, "flusherOnline: name: %s\n", jobGetName(job));
        result = mode == FLUSH_ONE_BYTE ? flushOneByte(node, jobGetInputTimeout(job))
                                        : flusherOnline(node, jobGetInputTimeout(job), mode);
        DBGprint(DBGSNIFFER, traceScan, "flusherOnline: returning %s\n", STeventName(result));
        if (result == NODE_INPUT_OFFLINE)
            result = NODE_RUN;
    }
    DBGprint(DBGSNIFFER, traceEvents, "flusherProcess: %s\n", STeventName(result));
    return result;
}

}  // namespace

int flusherOnline(STnode *node, std::uint32_t timeout, flushMode mode)
{
    flushWindow window;
    for (;;) {
        const std::uint8_t *data;
        int available = inputBlocking(node, &data, timeout);
        DBGprint(DBGSNIFFER, traceScan, "flusherOnline: input %d\n", available);
        if (available < 0) {
            inputConsume(node, window.size());
            inputConsume(node, NODE_CONSUME_RESET);
            return available;
        }
        window.add(data, available);

        int examined = 0;
        const char *endMark = nullptr;
        while (!endMark && window.size() > uelLength) {
            flushStep step = examine(window, mode);
            window.drop(step.length);
            examined += step.length;
            endMark = step.endMark;
        }
        inputConsume(node, examined);
        if (endMark) {
            DBGprint(DBGSNIFFER, traceScan, "flusherOnline: consume %s %d\n", endMark, examined);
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

int flusherStart(STnode *node)
{
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        DBGprint(DBGSNIFFER, traceEvents, "flusherStart: received %s\n", STeventName(event));
        int answer;
        switch (event) {
        case NODE_INITIALIZE:
            answer = NODE_INITIALIZED;
            break;
        case NODE_DEINITIALIZE:
            answer = NODE_DEINITIALIZED;
            break;
        case NODE_START_JOB:
            answer = nodeEndOfJob(flusherProcess(node, static_cast<STjob *>(detail)));
            break;
        case NODE_RETURN:
            return 0;
        case NODE_ABORT:
            answer = NODE_ABORTED;
            break;
        case NODE_TERMINATE:
            answer = NODE_TERMINATED;
            break;
        case NODE_PURGE:
            answer = NODE_PURGED_FAILURE;
            break;
        default:
            BIOSprintf("flusherStart: unknown event: %s\n", STeventName(event));
            DBGstop();
        }
        DBGprint(DBGSNIFFER, traceEvents, "flusherStart: sending %s (%p)\n", STeventName(answer),
                 detail);
        int error = nodeSendControl(node, answer, detail);
        DBGassert(!error);
    }
}
