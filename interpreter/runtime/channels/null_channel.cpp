// The operations of the channel "null".
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

std::int32_t nullInitialize(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "nullInitialize %s\n", channel->name);
    return 0;
}

std::int32_t nullDeinitialize(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "nullDeinitialize %s\n", channel->name);
    return 0;
}

// Input answers 0 each time, so there are never bytes to consume: only a count of 0 or
// NODE_CONSUME_RESET fits, and any other value stops the interpreter.
void null_consume(IOchannel *, std::int32_t bytesConsumed)
{
    DBGassert(bytesConsumed == 0 || bytesConsumed == NODE_CONSUME_RESET);
}

// Answers that the whole count was taken at once. With a positive count, channelOutputSubmit() can
// therefore complete the output within the same call, and nothing has to wait for query, which
// always answers 0.
std::int32_t nullOutputNonBlocking(IOchannel *, const void *, std::int32_t count)
{
    DBGprint(DBGIO, IO_TRACE_OUTPUT, "nullOutputNonBlocking: %d\n", count);
    return count;
}

}  // namespace

// With outputSubmit null, channelOutputSubmit() uses the general queue and calls output from
// there.
const IOchannelOperations nullChannelOperations = {
    .initialize = nullInitialize,
    .deinitialize = nullDeinitialize,
    .setConfiguration = [](IOchannel *, const void *) { return 0; },
    .getConfiguration = [](IOchannel *, void **configuration) { *configuration = nullptr; },
    .input = [](IOchannel *, const std::uint8_t **) { return 0; },
    .consume = null_consume,
    .output = nullOutputNonBlocking,
    .query = [](IOchannel *) { return 0; },
    .outputSubmit = nullptr,
    .seek = nullptr,
    .unseek = nullptr,
    .skip = nullptr,
    .size = nullptr,
};
