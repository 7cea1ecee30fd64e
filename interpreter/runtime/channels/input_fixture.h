// input_fixture.h: reads a channel in tests.
#pragma once

#include <string>

#include "interpreter/runtime/channels/channel.h"

struct testing_input {
    std::string data;
    std::int32_t result;  // of channelInputNonBlocking(): a count, 0 or an event
};

inline testing_input read_input(IOchannel *channel)
{
    const std::uint8_t *data;
    std::int32_t result = channelInputNonBlocking(channel, &data);
    if (result <= 0)
        return {"", result};
    return {std::string(reinterpret_cast<const char *>(data), result), result};
}
