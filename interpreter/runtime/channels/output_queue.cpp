/*
 * Queues output for channels whose device may take only a part of it at a time. A submission is
 * appended to the channel's queue and offered to the device, and the bytes taken are then charged
 * to the queue from its oldest entry on. An entry that has nothing left is completed and freed. A
 * channel with an outputSubmit operation of its own bypasses the queue.
 */
#include "interpreter/runtime/channels/output_queue.h"

#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/records/list.h"
#include "interpreter/runtime/time/timer.h"

namespace {

// The queue must not be empty; the entry now belongs to the caller, who frees it.
IOoutput *remove_first(IOchannel *channel)
{
    IOoutput *first = channel->outputQueue;
    channel->outputQueue = first->next;
    return first;
}

// Bytes that the device took belong to the oldest buffers.
void apply_taken(IOchannel *channel, std::int32_t bytesConsumed)
{
    DBGassert(bytesConsumed >= 0);
    // With entries of 3 and 5 bytes left, 4 taken bytes complete the first and leave 4 of the
    // second. Bytes beyond the last entry are dropped.
    while (bytesConsumed > 0 && channel->outputQueue) {
        IOoutput *head = channel->outputQueue;
        std::int32_t taken = bytesConsumed < head->remaining ? bytesConsumed : head->remaining;
        head->remaining -= taken;
        bytesConsumed -= taken;
        if (head->remaining > 0)
            return;
        // The entry leaves the queue before its completion runs, so a completion that looks at the
        // queue or submits more doesn't meet it. It is freed only afterwards, as its fields are
        // the arguments.
        remove_first(channel);
        if (head->completion)
            head->completion(channel, head->buffer, head->size, head->userData);
        bitfieldFree(head);
    }
}

// Written as a timer's callback: asks the device what it has taken since, and changes nothing on 0
// or less.
void retry(void *context)
{
    auto *channel = static_cast<IOchannel *>(context);
    std::int32_t taken = channel->operations.query(channel);
    if (taken > 0)
        apply_taken(channel, taken);
}

}  // namespace

std::int32_t channelOutputSubmit(IOchannel *channel, const void *buffer, std::int32_t count,
                                 channelCompletion completion, void *userData)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_OUTPUT, "channelOutputSubmit: %s: %d bytes\n", channel->name, count);
    if (channel->operations.outputSubmit)
        return channel->operations.outputSubmit(channel, buffer, count, completion, userData);

    IOoutput *output = bitfieldNew<IOoutput>();
    // Without memory nothing is written, but the completion still runs, so the caller gets its
    // buffer back along with the answer 1.
    if (!output) {
        if (completion)
            completion(channel, buffer, count, userData);
        return 1;
    }
    *output = {.channel = channel,
               .next = nullptr,
               .buffer = buffer,
               .size = count,
               .remaining = count,
               .completion = completion,
               .userData = userData};
    // Queued before the device is asked, so that the bytes it takes have an entry to be charged
    // to.
    listAppend(channel->outputQueue, output);

    if (count > 0)
        channel->bytesProduced += count;
    apply_taken(channel, channel->operations.output(channel, buffer, count));
    if (!channel->outputQueue)
        return 0;
    // setTimer() has no timer to give, so what stays queued waits for the next submission.
    channel->outputRetryTimer = setTimer(channel->outputRetryPeriod, retry, channel);
    return channel->outputRetryTimer ? 0 : 1;
}

void outputQueueFree(IOchannel *channel)
{
    while (channel->outputQueue)
        bitfieldFree(remove_first(channel));
}
