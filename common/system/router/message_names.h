// message_names.h: what the router's messages are called in log lines. Unknown ones get a text that
// says so.
#pragma once

#include <cstdint>

// The name of a message type (AGMSG).
const char *DecodeSysMsgEnum(std::uint32_t message);
// The name of a request kind (DOACTION), of which only the low 8 bits count.
const char *DecodeSysRequestEnum(std::uint32_t request);
