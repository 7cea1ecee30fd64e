// echo.h: copies what the nodes consume from a channel, each byte once, into a file.
//
// Off until somebody switches it on; then a piece of input is noted when it is delivered and
// written when it is consumed.
#pragma once

#include <cstdint>

struct channelEchoState;

channelEchoState *channelEchoCreate();  // null when memory is lacking
void channelEchoDestroy(channelEchoState *state);

// `buffering` is the size of the output buffer, 0 for none.
void channelEchoOn(channelEchoState *state, const char *pathName, std::int32_t buffering);
std::int32_t channelEchoOff(channelEchoState *state, std::int32_t discard);
std::int32_t channelEchoIsOn(const channelEchoState *state);

// What the channel layer reports. Failures of the file never reach the reader.
std::int32_t channelEchoInput(channelEchoState *state, const std::uint8_t *buffer,
                              std::int32_t count);
std::int32_t channelEchoConsume(channelEchoState *state, std::int32_t count);
void channelEchoConsumeReset(channelEchoState *state);

std::int32_t channelEchoWriteDirect(channelEchoState *state, const std::uint8_t *buffer,
                                    std::int32_t count);
std::int32_t channelEchoResetFile(channelEchoState *state);  // starts the file anew
