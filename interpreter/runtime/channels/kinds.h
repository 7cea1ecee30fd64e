// kinds.h: the kinds of channels, each by its operations, some with a configuration.
#pragma once

#include <cstdint>

#include "interpreter/runtime/channels/channel.h"

// Reads a job from the file that its configuration names. At the file's end, and while no file is
// named, input gives NODE_INPUT_EOJ.
struct iofsConfig {
    char pathName[256];  // as for FSIopen()
    std::int32_t maxBuffers;
    std::int32_t szBuffers;  // bytes of each
};
extern const IOchannelOperations fileChannelOperations;

// Never has data and swallows output.
extern const IOchannelOperations nullChannelOperations;

// Reads the host's job data, and gives the host what the interpreter answers.
struct usbConfiguration {
    std::int32_t bufferSize;  // this and the quota as in IOchannel
    std::int32_t quota;
    const char *name;  // these two are only kept
    std::int32_t enable1284;
};
extern const IOchannelOperations hostChannelOperations;
