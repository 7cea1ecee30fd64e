// host_buffers.h: the host's data on its way to the nodes, in up to three buffers.
//
// Three points move through a chain of buffers, from the oldest to the newest: what is consumed,
// what was delivered to the reader, and what was received from the host. A reset moves the delivery
// back to the consumption. All buffers but the newest are full.
#pragma once

#include <cstdint>

#include "interpreter/runtime/channels/channel.h"

// Whatever the names say, the data may come by any port.
constexpr std::int32_t USB_BUFFER_SIZE = 4096;
constexpr std::int32_t USB_BUFFERS = 3;

// So many readers may find the buffers full and give up without consuming anything. Then nobody
// will ever read on, and the data is dropped for the job to end.
constexpr std::uint8_t USB_MAX_READERS_GIVEN_UP = 8;

struct ioHeaderObject {
    ioHeaderObject *next;  // newer
    std::uint8_t *data;    // right behind this header
};

struct usbHeaderObject {
    ioHeaderObject *buffer;
    bool busy;
};

struct ioHeaderOmnibus {
    IOchannel *channel;
    ioHeaderObject *consumedBuffer;
    ioHeaderObject *deliveredBuffer;
    ioHeaderObject *receivedBuffer;
    std::int32_t consumedIndex;
    std::int32_t deliveredIndex;
    std::int32_t receivedIndex;
    std::uint8_t maxBuffers;
    std::uint8_t buffersAllocated;
    std::uint32_t totalConsumed;
    usbHeaderObject pool[USB_BUFFERS];

    // Readers that gave up because the buffers were full, since anything was consumed; and whether
    // the present one has met full buffers.
    std::uint8_t readersGivenUp;
    bool quotaExceeded;
};

// The steps of a channel's start. The second needs its `quota` and `bufferSize`. Both return 0, or
// 1 when memory is lacking.
std::int32_t ioinit_Omnibus(IOchannel *channel);
std::int32_t ioinit_Buffers(IOchannel *channel);
void iodeinit(IOchannel *channel);  // frees what both have made

// The next bytes, reading from the host when all were delivered: their count, 0, or an event.
std::int32_t io_theWork(IOchannel *channel, const std::uint8_t **data);

void ioConsume(ioHeaderOmnibus *omnibus, std::int32_t count);

// Delivers again what isn't consumed. Drops it instead when too many readers have given up in turn.
void ioReset(ioHeaderOmnibus *omnibus);
