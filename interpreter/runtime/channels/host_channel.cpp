// The channel "IoFireStarter", which reads the host's jobs. host_buffers.cpp keeps their data. The
// names with "usb" say nothing of a port: the host record gives the data.
#include "interpreter/host/host.h"
#include "interpreter/runtime/channels/host_buffers.h"
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

usbConfiguration configuration;

std::int32_t usbInitialize(IOchannel *channel)
{
    DBGassert(!channelValidate(channel));
    DBGprint(DBGIO, IO_TRACE_LIFE, "usbInitialize %s\n", channel->name);
    if (ioinit_Omnibus(channel) != 0)
        return 1;
    configuration = {
        .bufferSize = USB_BUFFER_SIZE,
        .quota = USB_BUFFERS * USB_BUFFER_SIZE,
        .name = "",
        .enable1284 = OMGetCurrentBool(channel->enable1284Option, channel->entity),
    };
    channel->configuration = &configuration;
    channel->quota = configuration.quota;
    channel->bufferSize = configuration.bufferSize;
    return ioinit_Buffers(channel);
}

std::int32_t usbDeinitialize(IOchannel *channel)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "usbDeinitialize %s\n", channel->name);
    DBGassert(channel->configuration);
    iodeinit(channel);
    return 0;
}

std::int32_t usbSetConfiguration(IOchannel *channel, const void *record)
{
    const auto *config = static_cast<const usbConfiguration *>(record);
    auto *configChannel = static_cast<usbConfiguration *>(channel->configuration);
    DBGassert(config);
    DBGassert(configChannel);
    *configChannel = *config;
    channel->quota = config->quota;
    channel->bufferSize = config->bufferSize;
    return 0;
}

void usbGetConfiguration(IOchannel *channel, void **config)
{
    *config = channel->configuration;
}

void usbConsume(IOchannel *channel, std::int32_t bytesConsumed)
{
    ioHeaderOmnibus *omnibus = channel->omnibus;
    void *config = channel->configuration;
    DBGassert(omnibus);
    DBGassert(config);
    DBGprint(DBGIO, IO_TRACE_CONSUME, "usbConsume: consume %s\n", nodeEventString(bytesConsumed));
    if (bytesConsumed > 0) {
        ioConsume(omnibus, bytesConsumed);
    } else if (bytesConsumed == NODE_CONSUME_RESET) {
        ioReset(omnibus);
    } else if (bytesConsumed < 0) {
        BIOSprintf("usbConsume: invalid bytesConsume %s\n", nodeEventString(bytesConsumed));
        DBGstop();
    }
}

std::int32_t IoFireStarterOutputNonBlocking(IOchannel *channel, const void *buffer,
                                            std::int32_t count)
{
    DBGprint(DBGIO, IO_TRACE_LIFE, "IoFireStarterOutputNonBlocking: %s: %d bytes\n", channel->name,
             count);
    if (count == NODE_OUTPUT_FLUSH)
        return 0;
    DBGassert(count >= 0);
    if (count > 0) {
        DBGassert(buffer != NULL);
        if (host().answer)
            host().answer(buffer, count);
    }
    return count;
}

}  // namespace

const IOchannelOperations hostChannelOperations = {
    .initialize = usbInitialize,
    .deinitialize = usbDeinitialize,
    .setConfiguration = usbSetConfiguration,
    .getConfiguration = usbGetConfiguration,
    .input = io_theWork,
    .consume = usbConsume,
    .output = IoFireStarterOutputNonBlocking,
    .query = [](IOchannel *) { return 0; },
    .outputSubmit = nullptr,
    .seek = nullptr,
    .unseek = nullptr,
    .skip = nullptr,
    .size = nullptr,
};
