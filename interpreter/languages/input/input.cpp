#include "interpreter/languages/input/input.h"

#include <algorithm>
#include <array>
#include <utility>

#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/input/exit_language.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/options/option_manager.h"

pclInputWindow pclWindow;

namespace {

constexpr std::uint32_t trace_input = 0x80;  // in the mask of DBGPCL
static_assert(UEL.size() <= PCL_MAX_UNGET);

// The window lies over one of two buffers. A channel holds on to the bytes of both.
struct reader {
    pclBlockSource source;                              // null for the channel
    std::array<std::uint8_t, PCL_MAX_UNGET> bufferOne;  // a copy of what came before bufferTwo
    std::size_t kept;                                   // bytes in bufferOne
    std::span<const std::uint8_t> bufferTwo;            // the newest block
    std::size_t dropped;                                // bytes before bufferOne
    int end_event;                                      // 0 until the input has ended
    pclInputWindow window;                              // saved while the other reader is in use
};

struct {
    STnode *node;
    std::uint32_t timeout_ms;
    reader channel, diverted;
    reader *current = &channel;
} input;

void use_reader(reader &next)
{
    input.current->window = pclWindow;
    input.current = &next;
    pclWindow = next.window;
}

bool is_in_buffer_one(const reader &in)
{
    return pclWindow.start == in.bufferOne.data();
}

// All of it is used. Only pushed back bytes are read from it again.
void show_buffer_one(const reader &in)
{
    const std::uint8_t *end = in.bufferOne.data() + in.kept;
    pclWindow = {in.bufferOne.data(), end, end};
}

void show_buffer_two(const reader &in)
{
    const std::uint8_t *start = in.bufferTwo.data();
    pclWindow = {start, start, start + in.bufferTwo.size()};
}

// How many bytes of both buffers are used.
std::size_t bytes_used(const reader &in)
{
    return (is_in_buffer_one(in) ? 0 : in.kept) + (pclWindow.cursor - pclWindow.start);
}

// All bytes in hand are used: keeps a copy of the last ones and gives the others back.
void retire_block(reader &in)
{
    std::size_t from_two = std::min(in.bufferTwo.size(), in.bufferOne.size());
    std::size_t from_one = std::min(in.kept, in.bufferOne.size() - from_two);
    std::size_t dropped = in.kept + in.bufferTwo.size() - from_one - from_two;

    std::shift_left(in.bufferOne.begin(), in.bufferOne.begin() + in.kept, in.kept - from_one);
    std::ranges::copy(in.bufferTwo.last(from_two), in.bufferOne.begin() + from_one);
    in.kept = from_one + from_two;
    in.bufferTwo = {};
    in.dropped += dropped;
    show_buffer_one(in);
    if (from_two > 0)
        DBGprint(DBGPCL, trace_input, "pclInput switching two to one\n");
    if (!in.source)
        inputConsume(input.node, dropped);
}

// Other nodes may run meanwhile. 0 to go on, or the event that ends the job.
int pclOffline()
{
    nodeSaveSharedState(input.node);
    int event = nodeOffline(input.node);
    nodeRestoreSharedState(input.node);
    if (event == NODE_RUN)
        return 0;
    DBGprint(DBGPCL, trace_input, "pclOffline returning event %s\n", STeventName(event));
    return event;
}

int read_channel(reader &in)
{
    for (;;) {
        if (!inputOnline(input.node)) {
            int event = pclOffline();
            if (!event)
                continue;
            DBGprint(DBGPCL, trace_input, "pclInput: received from pclOffline: %s\n",
                     STeventName(event));
            return event;
        }
        const std::uint8_t *data;
        int count = inputBlocking(input.node, &data, input.timeout_ms);
        DBGprint(DBGPCL, trace_input, "pclInput: received from inputBlocking: %s\n",
                 nodeEventString(count));
        if (count == NODE_INPUT_OFFLINE)
            continue;
        if (count <= 0)
            return in.end_event = count < 0 ? count : NODE_INPUT_EOJ;
        DBGprint(DBGPCL, trace_input, "pclInput use two\n");
        in.bufferTwo = {data, static_cast<std::size_t>(count)};
        return 0;
    }
}

int read_source(reader &in)
{
    use_reader(input.channel);  // which the source may read
    while (!in.end_event && in.bufferTwo.empty())
        in.end_event = in.source(in.bufferTwo);
    use_reader(in);
    return in.end_event;
}

// Gets the next block. Returns 0, or the event that ended the input.
int read_block(reader &in)
{
    if (in.end_event)
        return in.end_event;
    return in.source ? read_source(in) : read_channel(in);
}

void HPResetInputBuffer()
{
    input.channel = input.diverted = {};
    input.current = &input.channel;
    pclWindow = {};
}

}  // namespace

void pclInitiateInput(STnode *node, std::uint32_t timeoutMs)
{
    DBGprint(DBGPCL, trace_input, "pclInitiateInput\n");
    HPResetInputBuffer();
    input.node = node;
    input.timeout_ms = timeoutMs;
}

void pclTerminateInput()
{
    DBGprint(DBGPCL, trace_input, "pclTerminateInput\n");
    DBGassert(input.current == &input.channel);
    int used = bytes_used(input.channel);
    DBGprint(DBGPCL, trace_input,
             is_in_buffer_one(input.channel) ? "pclTerminateInput: consume %d from bufferOne \n"
                                             : "pclTerminateInput: consume %d from bufferTwo \n",
             used);
    inputConsume(input.node, used);
    inputConsume(input.node, NODE_CONSUME_RESET);
    HPResetInputBuffer();
}

int pclFillWindow()
{
    reader &in = *input.current;
    if (pclWindow.cursor < pclWindow.end)
        return 0;
    if (!is_in_buffer_one(in) || in.bufferTwo.empty()) {
        retire_block(in);
        if (int event = read_block(in)) {
            DBGprint(DBGPCL, trace_input, "pclInput: returns %s\n", STeventName(event));
            return event;
        }
    }
    show_buffer_two(in);
    return 0;
}

void pclUngetChar()
{
    if (pclWindow.cursor == pclWindow.start && !is_in_buffer_one(*input.current)) {
        DBGprint(DBGPCL, trace_input, "pclUngetChar cross from two to one\n");
        show_buffer_one(*input.current);
    }
    DBGassert(pclWindow.cursor > pclWindow.start);
    --pclWindow.cursor;
}

std::span<const std::uint8_t> pclInputTake(std::size_t count)
{
    count = std::min<std::size_t>(count, pclWindow.end - pclWindow.cursor);
    return {std::exchange(pclWindow.cursor, pclWindow.cursor + count), count};
}

std::int32_t pclInputPosition()
{
    return static_cast<std::int32_t>(input.current->dropped + bytes_used(*input.current));
}

int pclSkipToUEL()
{
    for (UELfinder finder;;) {
        int byte = pclInput();
        // While the input is offline, an abort ends the job but not its data.
        if (byte == NODE_EOJ_ABORTED && !input.current->end_event)
            continue;
        if (byte < 0)
            return byte;
        if (finder.take(byte))
            break;
    }
    for (std::size_t i = 0; i < UEL.size(); ++i)
        pclUngetChar();
    return UEL.back();
}

int pclFlushToUEL()
{
    input.timeout_ms = OMGetDefaultInt(OMINPUTTIMEOUT, OMSYSTEM) * 1000;
    return pclSkipToUEL();
}

void HPPushInputSource(pclBlockSource source)
{
    DBGassert(input.current == &input.channel);
    input.diverted = {.source = source};
    use_reader(input.diverted);
}

void HPPushInputBuffer(std::span<const std::uint8_t> data)
{
    HPPushInputSource([](std::span<const std::uint8_t> &) -> int { return NODE_INPUT_EOJ; });
    input.diverted.bufferTwo = data;
    show_buffer_two(input.diverted);
}

void HPPopInputBuffer()
{
    use_reader(input.channel);
}
