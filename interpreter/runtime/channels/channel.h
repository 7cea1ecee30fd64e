// channel.h: how print data gets into the interpreter, and its answers back to the host.
//
// A channel is a record with the operations of its kind. Nodes read and write through node input
// and output, which calls the functions here. Results are byte counts, or negative node events.
#pragma once

#include <cstdint>
#include <optional>

struct STnode;
struct IOchannel;
struct IOoutput;
struct Omnibus;
struct ioHeaderOmnibus;
struct channelEchoState;

constexpr std::uint8_t CHANNEL_PLAIN = 0;
constexpr std::uint8_t CHANNEL_FILE = 1;
constexpr std::uint8_t CHANNEL_ALL_EVENTS = 12;  // the one type whose output gets every event

// Told when the device has taken all of a submitted buffer.
using channelCompletion = void (*)(IOchannel *channel, const void *buffer, std::int32_t size,
                                   void *userData);

// Where nothing else is said, an operation returns 0 for success.
struct IOchannelOperations {
    std::int32_t (*initialize)(IOchannel *);
    std::int32_t (*deinitialize)(IOchannel *);
    std::int32_t (*setConfiguration)(IOchannel *, const void *configuration);
    void (*getConfiguration)(IOchannel *, void **configuration);

    // As channelInputNonBlocking(), channelInputConsume() and channelOutputNonBlocking().
    std::int32_t (*input)(IOchannel *, const std::uint8_t **data);
    void (*consume)(IOchannel *, std::int32_t count);
    std::int32_t (*output)(IOchannel *, const void *buffer, std::int32_t count);

    std::int32_t (*query)(IOchannel *);  // bytes of earlier output taken since the last query
    std::int32_t (*outputSubmit)(IOchannel *, const void *buffer, std::int32_t count,
                                 channelCompletion completion, void *userData);  // may be null

    // All four or none. `skip` takes an offset from the start too. -1 is a failure.
    std::int32_t (*seek)(IOchannel *, std::int32_t offset);
    std::int32_t (*unseek)(IOchannel *);
    std::int32_t (*skip)(IOchannel *, std::int32_t offset);
    std::int32_t (*size)(IOchannel *);
};

struct IOchannel {
    IOchannel *next;
    std::int32_t quota;       // bytes of input that the kind holds at most
    std::int32_t bufferSize;  // of one input buffer

    // In the option manager: the channel's entity (0 for none), and the options that say which
    // language it speaks and whether it uses IEEE 1284.
    std::uint8_t emulationOption;
    std::uint8_t entity;
    std::uint8_t enable1284Option;

    std::uint8_t type;  // CHANNEL_PLAIN, _FILE or _ALL_EVENTS
    const char *name;
    std::uint8_t unit;
    std::uint32_t inputTimeout;       // ms; not 0: instead of the time-out of the channel's jobs
    std::uint32_t outputRetryPeriod;  // ms
    channelEchoState *echo;
    std::optional<std::uint32_t> silentSince;  // start of a read that timed out; PJL clears it

    // The job that PJL's JOB and EOJ commands enclose.
    std::int32_t inJob;
    char jobName[81];
    std::int32_t firstPage;
    std::int32_t lastPage;
    std::int32_t pagesQueued;
    std::int32_t pagesCompleted;
    std::int32_t pageCounter;

    std::int32_t online;
    std::uint32_t bytesConsumed;  // both wrap around
    std::uint32_t bytesProduced;

    // What the channel's kind keeps.
    ioHeaderOmnibus *omnibus;
    void *configuration;
    void *kindState;
    IOchannelOperations operations;

    IOoutput *outputQueue;  // only its first buffer is ever partly taken
    void *outputRetryTimer;
};

std::int32_t channelPrologue();
std::int32_t channelEpilogue();  // deinitializes and frees all channels

// Puts a channel at the end of the list. The caller calls its `initialize` next. Returns 0, or 1
// when memory is lacking. The name is kept, not copied.
std::int32_t channelInstall(std::uint8_t type, const char *name, std::uint8_t unit,
                            std::uint8_t entity, std::uint8_t emulationOption,
                            std::uint8_t enable1284Option, const IOchannelOperations &operations,
                            IOchannel **channel);
void channelRemove(IOchannel *channel);  // and frees it; it must be deinitialized

std::int32_t channelValidate(const IOchannel *channel);      // 0 when valid
std::int32_t channelOutputValidate(const IOoutput *output);  // 0 when valid

IOchannel *channelFirst();
IOchannel *channelFindByName(const char *name);
IOchannel *channelFind(std::uint8_t type, std::uint8_t unit);
bool channelIsSeekable(const IOchannel *channel);
std::int32_t channelSniffEnabled(const IOchannel *channel);    // 1: its jobs are always sniffed
const char *channelPersonalityName(const IOchannel *channel);  // the language it is set to, or ""

// channelFindNext() passes over a disabled channel. Both return 0.
std::int32_t channelEnable(IOchannel *channel);
std::int32_t channelDisable(IOchannel *channel);

// 0 with the first channel that holds data (which stays there for the first reader), else 1.
std::int32_t channelFindNext(IOchannel **channel);

// Bytes available at `*data` until they are consumed, 0 when there are none now, or an event. The
// blocking one waits instead of answering 0, until `node` goes offline or the time-out
// (milliseconds, 0 for none) has passed.
std::int32_t channelInputNonBlocking(IOchannel *channel, const std::uint8_t **data);
std::int32_t channelInputBlocking(IOchannel *channel, const std::uint8_t **data,
                                  std::uint32_t timeout, STnode *node);

// Takes a count of bytes, NODE_CONSUME_RESET (what isn't consumed is delivered again) or
// NODE_CONSUME_EOJ.
void channelInputConsume(IOchannel *channel, std::int32_t bytesConsumed);

// Return the bytes taken. The blocking one tries until there are some, which needn't be all. A
// negative count is an event, without a buffer: it returns 0.
std::int32_t channelOutputNonBlocking(IOchannel *channel, const void *buffer, std::int32_t count);
std::int32_t channelOutputBlocking(IOchannel *channel, const void *buffer, std::int32_t count);

// Hands a buffer over until `completion` is called. 0 when all of it was taken at once, 1 when
// bytes stay queued. Also 1 when memory is lacking: then nothing was sent, and `completion` has
// been called.
std::int32_t channelOutputSubmit(IOchannel *channel, const void *buffer, std::int32_t count,
                                 channelCompletion completion, void *userData);

// Bytes of earlier output that the device has taken since the last query. The blocking one waits
// for some.
std::int32_t channelQueryBytesConsumedNonBlocking(IOchannel *channel);
std::int32_t channelQueryBytesConsumedBlocking(IOchannel *channel);

// Installs the channels "fs", "null" and "IoFireStarter". 0 on success.
std::int32_t installAllChannels();
std::int32_t removeAllChannels();
