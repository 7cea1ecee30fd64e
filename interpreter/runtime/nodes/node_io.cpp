#include "interpreter/runtime/nodes/node_io.h"

#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/node.h"

namespace {

constexpr std::uint32_t trace_calls = 0x10;

// The end of input or output shows in the node's status.
void end_stream(STnode *node, int status)
{
    int error = nodeChangeStatus(node, status);
    DBGassert(!error);
}

int note_input(const char *operation, STnode *node, int result)
{
    bool ended = result < 0 && result != NODE_INPUT_QUOTA_EXCEEDED && result != NODE_INPUT_EOP;
    if (ended) {
        int error = nodeValidateInputEvent(node, result);
        DBGassert(!error);
        end_stream(node, NODE_STATUS_INPUT_EOJ);
    }
    if (result > 0)
        node->bytesRead += result;
    DBGprint(DBGNODEINPUT, trace_calls, "%s: %s: %s\n", operation, node->name,
             nodeEventString(result));
    return result;
}

using channel_output = std::int32_t (*)(IOchannel *channel, const void *buffer, std::int32_t count);

int output(const char *operation, STnode *node, const void *data, int count, channel_output send)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODEINPUT, trace_calls, "%s: %s: %s\n", operation, node->name,
             nodeEventString(count));
    if (count == 0)
        return 0;
    if (count > 0)
        node->bytesWritten += count;
    DBGassert(!node->outputLocked);
    int taken = node->output ? send(node->output, data, count) : 0;
    if (count < 0 && count != NODE_OUTPUT_FLUSH && count != NODE_INPUT_EOP) {
        int error = nodeValidateOutputEvent(node, count);
        DBGassert(!error);
        end_stream(node, NODE_STATUS_OUTPUT_EOJ);
    }
    DBGprint(DBGNODEINPUT, trace_calls, "%s: %s: %s\n", operation, node->name,
             nodeEventString(taken));
    return taken;
}

int query(const char *operation, STnode *node, std::int32_t (*ask)(IOchannel *channel))
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODEINPUT, trace_calls, "%s: %s\n", operation, node->name);
    DBGassert(!node->outputLocked);
    int taken = node->output ? ask(node->output) : 0;
    DBGprint(DBGNODEINPUT, trace_calls, "%s: %s: %s\n", operation, node->name,
             nodeEventString(taken));
    return taken;
}

}  // namespace

int inputNonBlocking(STnode *node, const std::uint8_t **data)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODEINPUT, trace_calls, "inputNonBlocking: %s\n", node->name);
    DBGassert(!node->inputLocked);
    int result = node->input ? channelInputNonBlocking(node->input, data) : 0;
    return note_input("inputNonBlocking", node, result);
}

int inputBlocking(STnode *node, const std::uint8_t **data, std::uint32_t timeout)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGNODEINPUT, trace_calls, "inputBlocking: %s\n", node->name);
    DBGassert(!node->inputLocked);
    int result = node->input ? channelInputBlocking(node->input, data, timeout, node) : 0;
    return note_input("inputBlocking", node, result);
}

int inputConsume(STnode *node, int bytesConsumed)
{
    DBGassert(!nodeValidate(node));
    if (bytesConsumed < 0 && bytesConsumed != NODE_CONSUME_RESET &&
        bytesConsumed != NODE_CONSUME_EOJ) {
        BIOSprintf("inputConsume: Illegal bytesConsumed argument of %d, node %s\n", bytesConsumed,
                   node->name);
        DBGstop();
    }
    DBGprint(DBGNODEINPUT, trace_calls, "inputConsume: %s: consume %s\n", node->name,
             nodeEventString(bytesConsumed));
    if (bytesConsumed == 0)
        return 0;
    if (bytesConsumed > 0)
        node->bytesConsumed += bytesConsumed;
    DBGassert(!node->inputLocked);
    channelInputConsume(node->input, bytesConsumed);
    return 0;
}

int outputNonBlocking(STnode *node, const void *data, int count)
{
    return output("outputNonBlocking", node, data, count, channelOutputNonBlocking);
}

int outputBlocking(STnode *node, const void *data, int count)
{
    return output("outputBlocking", node, data, count, channelOutputBlocking);
}

int queryBytesConsumedNonBlocking(STnode *node)
{
    return query("queryBytesConsumedNonBlocking", node, channelQueryBytesConsumedNonBlocking);
}

int queryBytesConsumedBlocking(STnode *node)
{
    return query("queryBytesConsumedBlocking", node, channelQueryBytesConsumedBlocking);
}
