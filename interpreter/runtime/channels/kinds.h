// kinds.h: the kinds of channels.
#pragma once

#include <cstdint>

#include "interpreter/runtime/channels/channel.h"

// Reads a job from a file. Its configuration names it; without one it answers NODE_INPUT_EOJ.
struct iofsConfig {
    char pathName[256];
    std::int32_t maxBuffers;
    std::int32_t szBuffers;
};
extern const IOchannelOperations fileChannelOperations;

// Never has data and swallows output.
extern const IOchannelOperations nullChannelOperations;

// Reads the host's job data, and gives the host what the interpreter answers.
struct usbConfiguration {
    std::int32_t bufferSize;
    std::int32_t quota;
    const char *name;
    std::int32_t enable1284;
};
extern const IOchannelOperations hostChannelOperations;
