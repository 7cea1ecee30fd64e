// echo.h: copies what the nodes consume from a channel, each byte once, into a file.
//
// Off until somebody switches it on; then a piece of input is noted when it is delivered and
// written when it is consumed.
#pragma once

#include <cstdint>

struct channelEchoState;

channelEchoState *channelEchoCreate();  // null when memory is lacking
void channelEchoDestroy(channelEchoState *state);

// Must be off. `buffering` is the size of the output buffer, 0 for none. The file is opened with
// the first write, and continued when it exists.
void channelEchoOn(channelEchoState *state, const char *pathName, std::int32_t buffering);

// Must be on. What was delivered and isn't consumed yet is still written when that happens, unless
// `discard` is 1. Returns -1 when buffered bytes couldn't be written, else 0.
std::int32_t channelEchoOff(channelEchoState *state, std::int32_t discard);

std::int32_t channelEchoIsOn(const channelEchoState *state);

// What the channel layer reports: bytes delivered, bytes consumed, and that the rest will be
// delivered again. The first returns -1 when memory is lacking and the bytes will be left out, else
// 0. The second always returns 0: failures of the file never reach the reader.
std::int32_t channelEchoInput(channelEchoState *state, const std::uint8_t *buffer,
                              std::int32_t count);
std::int32_t channelEchoConsume(channelEchoState *state, std::int32_t count);
void channelEchoConsumeReset(channelEchoState *state);

// While the echo is on. Writes bytes that don't come from the channel. Both return 0, or -1 when
// the file fails.
std::int32_t channelEchoWriteDirect(channelEchoState *state, const std::uint8_t *buffer,
                                    std::int32_t count);
std::int32_t channelEchoResetFile(channelEchoState *state);  // starts the file anew
