#include "interpreter/runtime/channels/host_buffers.h"

#include "interpreter/host/host.h"
#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr std::size_t slot_size = sizeof(ioHeaderObject) + USB_BUFFER_SIZE;

ioHeaderObject *take_slot(ioHeaderOmnibus *omnibus, std::size_t size)
{
    // A configuration may name another buffer size, but all slots have this one.
    DBGassert(size == (sizeof(ioHeaderObject) + USB_BUFFER_SIZE));
    for (usbHeaderObject &slot : omnibus->pool) {
        if (!slot.busy) {
            slot.busy = true;
            return slot.buffer;
        }
    }
    DBGstop();
}

void return_slot(ioHeaderOmnibus *omnibus, ioHeaderObject *buffer)
{
    for (usbHeaderObject &slot : omnibus->pool) {
        if (slot.buffer == buffer) {
            DBGassert(slot.busy);
            slot.busy = false;
            return;
        }
    }
    DBGstop();
}

void trace_buffer(const char *caller, const ioHeaderOmnibus *omnibus, const ioHeaderObject *buffer)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "%s: %s: %p (%d), %d buffers allocated\n", caller,
             omnibus->channel->name, static_cast<const void *>(buffer), USB_BUFFER_SIZE,
             omnibus->buffersAllocated);
}

ioHeaderObject *alloc_ioHeaderObject(ioHeaderOmnibus *omnibus)
{
    ioHeaderObject *buffer =
        take_slot(omnibus, omnibus->channel->bufferSize + sizeof(ioHeaderObject));
    *buffer = {nullptr, reinterpret_cast<std::uint8_t *>(buffer + 1)};
    ++omnibus->buffersAllocated;
    trace_buffer("alloc_ioHeaderObject", omnibus, buffer);
    return buffer;
}

void free_ioHeaderObject(ioHeaderOmnibus *omnibus, ioHeaderObject *buffer)
{
    --omnibus->buffersAllocated;
    trace_buffer("free_ioHeaderObject", omnibus, buffer);
    buffer->next = nullptr;
    return_slot(omnibus, buffer);
}

// Reads from the host behind what was received. Returns the new bytes, or 0.
std::int32_t usbFill(ioHeaderOmnibus *omnibus)
{
    std::int32_t index = omnibus->receivedIndex;
    std::int32_t count =
        host().INFread(omnibus->receivedBuffer->data + index, USB_BUFFER_SIZE - index);
    if (count < 0)
        BIOSprintf("Read data error.\n");
    if (count <= 0)
        return 0;
    omnibus->receivedIndex += count;
    return count;
}

std::int32_t deliver_rest_of_newest(ioHeaderOmnibus *omnibus, const std::uint8_t **data)
{
    *data = omnibus->deliveredBuffer->data + omnibus->deliveredIndex;
    std::int32_t count = omnibus->receivedIndex - omnibus->deliveredIndex;
    omnibus->deliveredIndex = omnibus->receivedIndex;
    return count;
}

std::int32_t deliver_rest_of_older(ioHeaderOmnibus *omnibus, const std::uint8_t **data)
{
    *data = omnibus->deliveredBuffer->data + omnibus->deliveredIndex;
    std::int32_t count = USB_BUFFER_SIZE - omnibus->deliveredIndex;
    omnibus->deliveredBuffer = omnibus->deliveredBuffer->next;
    omnibus->deliveredIndex = 0;
    return count;
}

std::int32_t receive(ioHeaderOmnibus *omnibus, const std::uint8_t **data)
{
    return usbFill(omnibus) > 0 ? deliver_rest_of_newest(omnibus, data) : 0;
}

// 0, or the event that says why there can't be another buffer now.
std::int32_t append_buffer(ioHeaderOmnibus *omnibus)
{
    if (omnibus->buffersAllocated >= omnibus->maxBuffers) {
        DBGwarn(DBGIO, "iotest_quota: buffer quota exceeded %d >= %d\n", omnibus->buffersAllocated,
                omnibus->maxBuffers);
        omnibus->quotaExceeded = true;
        return NODE_INPUT_QUOTA_EXCEEDED;
    }
    ioHeaderObject *buffer = alloc_ioHeaderObject(omnibus);
    omnibus->receivedBuffer->next = buffer;
    omnibus->deliveredBuffer = omnibus->receivedBuffer = buffer;
    omnibus->deliveredIndex = omnibus->receivedIndex = 0;
    return 0;
}

std::int32_t next_bytes(ioHeaderOmnibus *omnibus, const std::uint8_t **data)
{
    if (omnibus->deliveredBuffer != omnibus->receivedBuffer) {
        DBGprint(DBGIO, IO_TRACE_DELIVERY, "io_theWork: delvd!=recvd;\n");
        return deliver_rest_of_older(omnibus, data);
    }
    if (omnibus->deliveredIndex != omnibus->receivedIndex) {
        DBGprint(DBGIO, IO_TRACE_DELIVERY, "io_theWork: delvd==recvd; delvd_index!=recvd_index;\n");
        return deliver_rest_of_newest(omnibus, data);
    }
    if (omnibus->receivedIndex < USB_BUFFER_SIZE) {
        DBGprint(DBGIO, IO_TRACE_DELIVERY,
                 "io_theWork: delvd==recvd; delvd_index==recvd_index!=NOM;\n");
        return receive(omnibus, data);
    }
    DBGprint(DBGIO, IO_TRACE_DELIVERY,
             "io_theWork: delvd==recvd; delvd_index==recvd_index==NOM;\n");
    std::int32_t event = append_buffer(omnibus);
    return event ? event : receive(omnibus, data);
}

void free_oldest(ioHeaderOmnibus *omnibus)
{
    ioHeaderObject *oldest = omnibus->consumedBuffer;
    omnibus->consumedBuffer = oldest->next;
    omnibus->consumedIndex = 0;
    if (omnibus->deliveredBuffer == oldest) {
        omnibus->deliveredBuffer = oldest->next;
        omnibus->deliveredIndex = 0;
    }
    free_ioHeaderObject(omnibus, oldest);
}

void consume_from_newest(ioHeaderOmnibus *omnibus, std::int32_t count)
{
    std::int32_t consumed = omnibus->consumedIndex + count;
    if (consumed > omnibus->receivedIndex) {
        BIOSprintf("usbConsume: fatal error: bytes consumed (%d) exceeds bytes received (%d)\n",
                   consumed, omnibus->receivedIndex);
        DBGstop();
    }
    if (consumed == omnibus->receivedIndex)
        omnibus->consumedIndex = omnibus->deliveredIndex = omnibus->receivedIndex = 0;
    else
        omnibus->consumedIndex = consumed;
}

void drop_all(ioHeaderOmnibus *omnibus)
{
    while (omnibus->consumedBuffer != omnibus->receivedBuffer)
        free_oldest(omnibus);
    omnibus->consumedIndex = omnibus->deliveredIndex = omnibus->receivedIndex = 0;
}

}  // namespace

std::int32_t ioinit_Omnibus(IOchannel *channel)
{
    ioHeaderOmnibus *omnibus = bitfieldNew<ioHeaderOmnibus>();
    if (!omnibus) {
        DBGprint(DBGIO, IO_TRACE_OMNIBUS, "failed to create ioHeaderOmnibus\n");
        return 1;
    }
    DBGprint(DBGIO, IO_TRACE_OMNIBUS, "ioinit_Omnibus: %p\n", static_cast<void *>(omnibus));
    omnibus->channel = channel;
    channel->omnibus = omnibus;
    return 0;
}

std::int32_t ioinit_Buffers(IOchannel *channel)
{
    ioHeaderOmnibus *omnibus = channel->omnibus;
    auto *block = static_cast<std::uint8_t *>(bitfieldMalloc(USB_BUFFERS * slot_size));
    if (!block)
        return 1;
    for (int i = 0; i < USB_BUFFERS; ++i)
        omnibus->pool[i] = {reinterpret_cast<ioHeaderObject *>(block + i * slot_size), false};

    ioHeaderObject *first = alloc_ioHeaderObject(omnibus);
    omnibus->consumedBuffer = omnibus->deliveredBuffer = omnibus->receivedBuffer = first;
    omnibus->maxBuffers = channel->quota / channel->bufferSize;
    return 0;
}

void iodeinit(IOchannel *channel)
{
    ioHeaderOmnibus *omnibus = channel->omnibus;
    DBGassert(omnibus);
    DBGprint(DBGIO, IO_TRACE_DELIVERY, "iodeinit: deinitializing omnibus %p\n",
             static_cast<void *>(omnibus));
    bitfieldFree(omnibus->pool[0].buffer);
    bitfieldFree(omnibus);
    channel->omnibus = nullptr;
}

std::int32_t io_theWork(IOchannel *channel, const std::uint8_t **data)
{
    std::int32_t result = next_bytes(channel->omnibus, data);
    if (result)
        DBGprint(DBGIO, IO_TRACE_LIFE, "io_theWork: %s: %s\n", channel->name,
                 nodeEventString(result));
    return result;
}

void ioConsume(ioHeaderOmnibus *omnibus, std::int32_t count)
{
    omnibus->totalConsumed += count;
    omnibus->readersGivenUp = 0;
    omnibus->quotaExceeded = false;
    while (omnibus->consumedBuffer != omnibus->receivedBuffer) {
        std::int32_t left = USB_BUFFER_SIZE - omnibus->consumedIndex;
        if (count < left) {
            DBGprint(DBGIO, IO_TRACE_CONSUME, "usbConsume: consumed+bytes < NOM\n");
            omnibus->consumedIndex += count;
            return;
        }
        free_oldest(omnibus);
        count -= left;
        if (count == 0)
            return;
    }
    consume_from_newest(omnibus, count);
}

void ioReset(ioHeaderOmnibus *omnibus)
{
    omnibus->deliveredBuffer = omnibus->consumedBuffer;
    omnibus->deliveredIndex = omnibus->consumedIndex;
    if (!omnibus->quotaExceeded)
        return;
    omnibus->quotaExceeded = false;
    if (++omnibus->readersGivenUp < USB_MAX_READERS_GIVEN_UP)
        return;
    omnibus->readersGivenUp = 0;
    BIOSprintf("%s: input that no reader takes is dropped\n", omnibus->channel->name);
    drop_all(omnibus);
}
