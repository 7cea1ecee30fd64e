// The channel "fs", which reads a job from a file. kinds.h has its configuration.
#include <cstring>

#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/channels/omni.h"
#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/files/fsi.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr std::int32_t query_answer = -8561294;  // no event; what it means isn't known

struct iofsState {
    int handle;  // -1 while no file is open

    // These only describe the open file in a debugger: no code reads them.
    int openMode;            // always 0
    std::uint32_t fileSize;  // fs_size() asks the file system instead

    Omnibus *omnibus;  // null before a configuration was set
};

iofsState &state_of(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    auto *pPrivate = static_cast<iofsState *>(channel->kindState);
    DBGassert(pPrivate);
    return *pPrivate;
}

iofsConfig &config_of(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    auto *pConfig = static_cast<iofsConfig *>(channel->configuration);
    DBGassert(pConfig);
    return *pConfig;
}

// Forgets the path too, so that the file isn't read again.
void iofsClose(IOchannel *channel)
{
    iofsState &state = state_of(channel);
    int error = FSIclose(state.handle);
    if (error < 0 && DBGenabled(DBGIO))
        BIOSprintf("iofsClose: FSIclose of handle %d gave error %d\n", state.handle, error);
    state.handle = -1;
    state.fileSize = 0;
    config_of(channel).pathName[0] = 0;
}

bool iofsOpen(IOchannel *channel)
{
    iofsState &state = state_of(channel);
    if (state.handle >= 0)
        return true;
    DBGassert(config_of(channel).pathName[0]);
    int handle = FSIopen(config_of(channel).pathName, 0, FSI_READ);
    if (handle < 0)
        return false;
    state.handle = handle;
    state.openMode = 0;
    struct FSIstat status;
    if (FSIfstat(handle, &status) < 0) {
        iofsClose(channel);
        return false;
    }
    state.fileSize = status.size;
    return true;
}

std::int32_t iofsInitialize(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "iofsInitialize %s\n", channel->name);
    iofsState *state = bitfieldNew<iofsState>();
    iofsConfig *config = state ? bitfieldNew<iofsConfig>() : nullptr;
    if (!config) {
        if (state)
            bitfieldFree(state);
        return 1;
    }
    state->handle = -1;
    channel->kindState = state;
    channel->configuration = config;
    return 0;
}

std::int32_t fsDeinitialize(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "fsDeinitialize %s\n", channel->name);
    iofsState &state = state_of(channel);
    if (state.omnibus)
        io_omniDestroy(state.omnibus);
    if (state.handle >= 0)
        iofsClose(channel);
    bitfieldFree(channel->kindState);
    bitfieldFree(channel->configuration);
    channel->kindState = channel->configuration = nullptr;
    return 0;
}

std::int32_t fs_set_configuration(IOchannel *channel, const void *record)
{
    iofsState &state = state_of(channel);
    if (state.handle >= 0)
        iofsClose(channel);
    iofsConfig &config = config_of(channel);
    config = *static_cast<const iofsConfig *>(record);
    if (state.omnibus)
        io_omniDestroy(state.omnibus);
    state.omnibus = io_omniCreate(config.maxBuffers, config.szBuffers);
    return state.omnibus ? 0 : -1;
}

void fs_get_configuration(IOchannel *channel, void **ppConfig)
{
    DBGassert(ppConfig);
    *ppConfig = channel->configuration;
}

std::int32_t fill(void *context, std::uint8_t *buffer, std::int32_t size)
{
    return FSIread(static_cast<const iofsState *>(context)->handle, buffer, size);
}

std::int32_t fs_input(IOchannel *channel, const std::uint8_t **data)
{
    iofsState &state = state_of(channel);
    if (!config_of(channel).pathName[0])
        return NODE_INPUT_EOJ;
    if (!state.omnibus || !iofsOpen(channel))
        return NODE_INPUT_FAILURE;
    std::int32_t count = io_omniRead(state.omnibus, fill, &state, data);
    if (count == 0)
        return NODE_INPUT_EOJ;
    return count < 0 ? static_cast<std::int32_t>(NODE_INPUT_FAILURE) : count;
}

void fs_consume(IOchannel *channel, std::int32_t bytesConsumed)
{
    iofsState &state = state_of(channel);
    if (state.handle < 0)
        return;
    if (bytesConsumed == NODE_CONSUME_RESET)
        io_omniReset(state.omnibus);
    else if (bytesConsumed == NODE_CONSUME_EOJ)
        iofsClose(channel);
    else
        io_omniConsume(state.omnibus, bytesConsumed);
}

std::int32_t fsSeek(IOchannel *channel, std::int32_t offset)
{
    if (!iofsOpen(channel))
        return -1;
    return FSIseek(state_of(channel).handle, offset, FSI_FROMSTART) < 0 ? -1 : 0;
}

std::int32_t fs_size(IOchannel *channel)
{
    if (!iofsOpen(channel))
        return -1;
    int handle = state_of(channel).handle;
    int here = FSIseek(handle, 0, FSI_FROMPOSITION);
    int size = here < 0 ? -1 : FSIseek(handle, 0, FSI_FROMEND);
    if (size < 0 || FSIseek(handle, here, FSI_FROMSTART) < 0)
        return -1;
    return size;
}

}  // namespace

const IOchannelOperations fileChannelOperations = {
    .initialize = iofsInitialize,
    .deinitialize = fsDeinitialize,
    .setConfiguration = fs_set_configuration,
    .getConfiguration = fs_get_configuration,
    .input = fs_input,
    .consume = fs_consume,
    .output = [](IOchannel *, const void *, std::int32_t) { return 0; },
    .query = [](IOchannel *) { return query_answer; },
    .outputSubmit = nullptr,
    .seek = fsSeek,
    .unseek = [](IOchannel *) { return 0; },
    .skip = fsSeek,
    .size = fs_size,
};
