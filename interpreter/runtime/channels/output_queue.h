// output_queue.h: the submitted output of a channel, until its device has taken it.
#pragma once

#include <cstdint>

#include "interpreter/runtime/channels/channel.h"

struct IOoutput {
    IOchannel *channel;
    IOoutput *next;
    const void *buffer;  // the caller's, until completion
    std::int32_t size;
    std::int32_t remaining;
    channelCompletion completion;  // may be null
    void *userData;
};

// Forgets what is still queued, without completion.
void outputQueueFree(IOchannel *channel);
