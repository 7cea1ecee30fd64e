/*
 * Keeps the list of installed channels and gives the interpreter one way to read, write and query
 * them, whatever their kind. The real work is done by the operations that a kind passes to
 * channelInstall(); this layer adds waiting, byte counts, traces and the echo of the input. A
 * reader usually finds a channel with channelFindNext(), gets bytes from one of the input calls
 * and reports what it used through channelInputConsume(). Results above 0 are byte counts, 0 means
 * nothing yet, and negative ones are events. channelPrologue() must come before the first
 * installation, and channelEpilogue() closes and frees what is still installed.
 */
#include "interpreter/runtime/channels/channel.h"

#include <cstring>

#include "interpreter/runtime/channels/echo.h"
#include "interpreter/runtime/channels/output_queue.h"
#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/records/list.h"
#include "interpreter/runtime/time/timer.h"

namespace {

constexpr std::uint32_t retry_period_ms = 100;

// Between two looks at a channel, in ticks of 10 ms. In the printer, a report that comes ends the
// pause.
constexpr std::uint32_t input_pause_ticks = 300;
constexpr std::uint32_t query_pause_ticks = 10000;

IOchannel *channels;  // in the order of their installation

// Frees what hangs on the channel before the channel itself. It doesn't touch the list, so the
// caller must have unlinked the channel first.
void free_channel(IOchannel *channel)
{
    channelEchoDestroy(channel->echo);
    outputQueueFree(channel);
    bitfieldFree(channel);
}

void report_echo_failure(const IOchannel *channel)
{
    DBGwarn(DBGIO, "Channel echo failure, channel: %s\n", channel->name);
}

// Delivered bytes are noted for the echo, which writes them when they are consumed.
void note_delivery(IOchannel *channel, const std::uint8_t *const *pbuffer,
                   std::int32_t bytesAvailable)
{
    // An event or an empty result brings no bytes, so the pointer matters only for a positive
    // count.
    DBGassert((bytesAvailable <= 0) || ((*pbuffer) != 0));
    // A failing echo leads to a warning and nothing more; the reader still gets its bytes.
    if (bytesAvailable > 0 && channelEchoInput(channel->echo, *pbuffer, bytesAvailable) != 0)
        report_echo_failure(channel);
}

void trace_channels()
{
    if (!(DBGmask(DBGIO) & IO_TRACE_CALLS))
        return;
    BIOSprintf("channelFindNext: ");
    for (const IOchannel *channel = channels; channel; channel = channel->next)
        BIOSprintf("%s ", channel->name);
    BIOSprintf("\n");
}

bool has_data(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_SEARCH, "channelFindNext: %s\n", channel->name);
    const std::uint8_t *data;
    // Asks the kind directly, without note_delivery(): this is just a look, and the echo must not
    // count bytes that the reader will request later.
    std::int32_t result = channel->operations.input(channel, &data);
    if (result > 0) {
        DBGprint(DBGIO, IO_TRACE_CALLS, "channelFindNext: %s: %d\n", channel->name, result);
        return true;
    }
    if (result < 0)
        DBGprint(DBGIO, IO_TRACE_SEARCH, "channelFindNext: %s: %s \n", channel->name,
                 nodeEventString(result));
    else
        DBGprint(DBGIO, IO_TRACE_SEARCH, "channelFindNext: %s: no data\n", channel->name);
    return false;
}

// Polls until there is data or an event.
std::int32_t wait_for_input(IOchannel *channel, const std::uint8_t **pbuffer, std::uint32_t timeout,
                            STnode *node)
{
    // Without a timeout the clock isn't read, and the wait ends only with data, an event or the
    // node going offline.
    std::uint32_t start = timeout ? timerNow() : 0;
    for (;;) {
        // Gives the trace below a value when the kind itself reports NODE_INPUT_TIMEOUT and the
        // clock wasn't read in this round.
        std::uint32_t now = start;
        std::int32_t result = channel->operations.input(channel, pbuffer);
        if (result == 0) {
            // 300 ticks of 10 ms are 3 s. The timeout is looked at only after such a pause, so it
            // can be noticed up to about that much late.
            timerSleep(input_pause_ticks);
            // Comes after the input call and before the timeout: data that is ready is still
            // delivered, and a node that went offline is reported as such even if the time is up
            // too.
            if (!inputOnline(node))
                return NODE_INPUT_OFFLINE;
            if (!timeout)
                continue;
            now = timerNow();
            if (timerElapsed(now, start) <= timeout)
                continue;
            result = NODE_INPUT_TIMEOUT;
            // Records when the silent wait began, not when it was given up.
            channel->silentSince = start;
        }
        if (result == NODE_INPUT_TIMEOUT)
            DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputBlocking: %s: %s, [%d] %d/%d\n",
                     channel->name, nodeEventString(result), static_cast<int>(timeout),
                     static_cast<int>(start), static_cast<int>(now));
        return result;
    }
}

// One call of the output operation. Most kinds get no event but the flush.
std::int32_t output_once(IOchannel *channel, const void *buffer, std::int32_t bytesProduced)
{
    DBGassert(!channelValidate(channel));
    DBGassert((bytesProduced <= 0) || buffer);
    if (bytesProduced == 0)
        return 0;
    if (bytesProduced > 0) {
        channel->bytesProduced += bytesProduced;
        return channel->operations.output(channel, buffer, bytesProduced);
    }
    // The operation's result is dropped here, so an event always yields 0, whether or not the kind
    // was told of it. Callers can't take that 0 for a full channel.
    if (channel->type == CHANNEL_ALL_EVENTS || bytesProduced == NODE_OUTPUT_FLUSH)
        channel->operations.output(channel, buffer, bytesProduced);
    return 0;
}

}  // namespace

std::int32_t channelPrologue()
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "channelPrologue\n");
    // Only forgets the list. Channels from an earlier run must have gone through channelEpilogue()
    // before, or nothing would lead to them any more.
    channels = nullptr;
    return 0;
}

std::int32_t channelEpilogue()
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "channelEpilogue\n");
    while (IOchannel *channel = channels) {
        // The kind is closed while its channel is still whole and listed. The head then moves on
        // before the channel is freed, because `next` lies inside it.
        std::int32_t error = channel->operations.deinitialize(channel);
        DBGassert(!error);
        channels = channel->next;
        free_channel(channel);
    }
    return 0;
}

std::int32_t channelInstall(std::uint8_t type, const char *name, std::uint8_t unit,
                            std::uint8_t entity, std::uint8_t emulationOption,
                            std::uint8_t enable1284Option, const IOchannelOperations &operations,
                            IOchannel **channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "channelInstall: %s\n", name);
    BIOSprintf("[channelInstall]channelInstall: %s\n", name);
    auto seek = operations.seek;
    auto unseek = operations.unseek;
    auto skip = operations.skip;
    auto size = operations.size;
    // The four operations come together or not at all, which lets channelIsSeekable() test `seek`
    // alone.
    DBGassert(((seek == NULL) && (unseek == NULL) && (skip == NULL) && (size == NULL)) ||
              ((seek != NULL) && (unseek != NULL) && (skip != NULL) && (size != NULL)));

    // Both failures below return 1 before the list or *channel is touched, so a failed
    // installation leaves nothing behind.
    IOchannel *added = bitfieldNew<IOchannel>();
    if (!added)
        return 1;
    added->echo = channelEchoCreate();
    if (!added->echo) {
        bitfieldFree(added);
        return 1;
    }
    added->type = type;
    // Only the pointer is kept, so the text must live as long as the channel.
    added->name = name;
    added->unit = unit;
    added->entity = entity;
    added->emulationOption = emulationOption;
    added->enable1284Option = enable1284Option;
    added->operations = operations;
    added->outputRetryPeriod = retry_period_ms;
    added->online = 1;

    // Appended at the end, once the channel is complete. The order matters, as the searches return
    // the first match.
    listAppend(channels, added);
    *channel = added;
    return 0;
}

// Unlike channelEpilogue(), this doesn't call the kind's deinitialize operation. The channel must
// be in the list, and the pointer is dead afterwards.
void channelRemove(IOchannel *pchan)
{
    bool is_installed = listRemove(channels, pchan);
    DBGassert(is_installed);
    free_channel(pchan);
}

// Returns 1 for a null pointer and 0 otherwise, like an error code, which is why the assertions
// negate it.
std::int32_t channelValidate(const IOchannel *channel)
{
    return channel == nullptr;
}

std::int32_t channelOutputValidate(const IOoutput *output)
{
    return output == nullptr;
}

IOchannel *channelFirst()
{
    return channels;
}

IOchannel *channelFindByName(const char *name)
{
    IOchannel *channel = channels;
    while (channel && std::strcmp(channel->name, name) != 0)
        channel = channel->next;
    return channel;
}

IOchannel *channelFind(std::uint8_t type, std::uint8_t unit)
{
    IOchannel *channel = channels;
    while (channel && (channel->type != type || channel->unit != unit))
        channel = channel->next;
    return channel;
}

bool channelIsSeekable(const IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    return channel->operations.seek != nullptr;
}

std::int32_t channelSniffEnabled(const IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    return 1;
}

const char *channelPersonalityName(const IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    // Entity 0 stands for a channel without a personality option, so the option manager isn't
    // asked.
    if (!channel->entity)
        return "";
    int value = OMGetCurrentEnum(channel->emulationOption, channel->entity);
    return OMEnumName(channel->emulationOption, channel->entity, value);
}

std::int32_t channelEnable(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    channel->online = 1;
    return 0;
}

// Makes channelFindNext() pass over the channel. The input and output calls don't look at this
// flag, so a job that already holds the channel can go on.
std::int32_t channelDisable(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    channel->online = 0;
    return 0;
}

// Starts at the head on every call, so among several channels with data the one installed first
// wins. Returns 0 with the channel in *found, or 1 with *found unchanged.
std::int32_t channelFindNext(IOchannel **found)
{
    trace_channels();
    for (IOchannel *channel = channels; channel; channel = channel->next) {
        if (channel->online && has_data(channel)) {
            // Follows the look in has_data() with a reset. It goes straight to the kind, not
            // through channelInputConsume(), since the echo hasn't been told of these bytes.
            channel->operations.consume(channel, NODE_CONSUME_RESET);
            *found = channel;
            return 0;
        }
    }
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelFindNext: no data\n");
    return 1;
}

std::int32_t channelInputNonBlocking(IOchannel *channel, const std::uint8_t **pbuffer)
{
    DBGassert(!channelValidate(channel));
    DBGassert(pbuffer);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputNonBlocking: %s\n", channel->name);
    std::int32_t result = channel->operations.input(channel, pbuffer);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputNonBlocking %s: %s\n", channel->name,
             nodeEventString(result));
    note_delivery(channel, pbuffer, result);
    return result;
}

std::int32_t channelInputBlocking(IOchannel *channel, const std::uint8_t **pbuffer,
                                  std::uint32_t timeout, STnode *node)
{
    DBGassert(!channelValidate(channel));
    DBGassert(pbuffer);
    DBGassert(!nodeValidate(node));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputBlocking: %s [%d]\n", channel->name,
             static_cast<int>(timeout));
    std::int32_t result = wait_for_input(channel, pbuffer, timeout, node);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputBlocking: %s: %s\n", channel->name,
             nodeEventString(result));
    note_delivery(channel, pbuffer, result);
    return result;
}

void channelInputConsume(IOchannel *channel, std::int32_t bytesConsumed)
{
    DBGassert(!channelValidate(channel));
    DBGassert((bytesConsumed >= 0) || (bytesConsumed == NODE_CONSUME_RESET) ||
              (bytesConsumed == NODE_CONSUME_EOJ));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelInputConsume: %s: %s\n", channel->name,
             nodeEventString(bytesConsumed));

    // The echo writes from the kind's buffers, which it frees as they are consumed.
    bool is_seekable = channelIsSeekable(channel);
    // Resets and the end of a job are negative and must not enter the byte count. They and a count
    // of 0 go on to the kind all the same.
    if (bytesConsumed > 0) {
        channel->bytesConsumed += bytesConsumed;
        if (!is_seekable && channelEchoConsume(channel->echo, bytesConsumed) != 0)
            report_echo_failure(channel);
    }
    channel->operations.consume(channel, bytesConsumed);
    if (bytesConsumed == NODE_CONSUME_RESET && !is_seekable)
        channelEchoConsumeReset(channel->echo);
}

std::int32_t channelOutputNonBlocking(IOchannel *channel, const void *buffer, std::int32_t count)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelOutputNonBlocking: %s: %s\n", channel->name,
             nodeEventString(count));
    std::int32_t taken = output_once(channel, buffer, count);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelOutputNonBlocking: %s: consumed %s\n", channel->name,
             nodeEventString(taken));
    return taken;
}

std::int32_t channelOutputBlocking(IOchannel *channel, const void *buffer, std::int32_t count)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelOutputBlocking: %s: %s\n", channel->name,
             nodeEventString(count));
    std::int32_t taken;
    // Tries again at once, without a pause, while the kind takes nothing. Events leave after one
    // round because output_once() returns 0 for them and they would loop forever. The loop ends as
    // soon as some bytes are taken, so the result can be less than `count` and the caller must
    // send the rest.
    do
        taken = output_once(channel, buffer, count);
    while (count > 0 && taken == 0);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelOutputBlocking: %s: consumed %s\n", channel->name,
             nodeEventString(taken));
    return taken;
}

std::int32_t channelQueryBytesConsumedNonBlocking(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelQueryBytesConsumedNonBlocking: %s\n", channel->name);
    std::int32_t taken = channel->operations.query(channel);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelQueryBytesConsumedNonBlocking: %s consumed %s\n",
             channel->name, nodeEventString(taken));
    return taken;
}

std::int32_t channelQueryBytesConsumedBlocking(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelQueryBytesConsumedBlocking: %s\n", channel->name);
    std::int32_t taken;
    // An event is negative and ends the wait just as a count does. The pause of 10000 ticks is 100
    // s.
    while ((taken = channel->operations.query(channel)) == 0)
        timerSleep(query_pause_ticks);
    DBGprint(DBGIO, IO_TRACE_CALLS, "channelQueryBytesConsumedBlocking: %s consumed %s\n",
             channel->name, nodeEventString(taken));
    return taken;
}
