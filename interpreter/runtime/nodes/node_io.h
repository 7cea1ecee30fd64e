// node_io.h: how nodes read their job and answer its host.
//
// Results are byte counts, or a node event, which is negative (events.h), when the input has come
// to an end; then the node's status says so too. NODE_INPUT_QUOTA_EXCEEDED is no end: consume, then
// read on. A node without a channel has no input, and its output is dropped: the result is 0.
#pragma once

#include <cstdint>

struct STnode;

// The next bytes of the input, at `*data`. They are delivered again after NODE_CONSUME_RESET unless
// they were consumed. Blocking reads wait for bytes, at most `timeout` milliseconds (0: forever).
int inputNonBlocking(STnode *node, const std::uint8_t **data);
int inputBlocking(STnode *node, const std::uint8_t **data, std::uint32_t timeout);

// Done with `count` bytes; or NODE_CONSUME_RESET, or NODE_CONSUME_EOJ. Returns 0.
int inputConsume(STnode *node, int count);

// Return the count of bytes taken, at least 1 when blocking. An event for `count`, without data, is
// told to the channel; any but NODE_OUTPUT_FLUSH and NODE_INPUT_EOP ends the node's output.
int outputNonBlocking(STnode *node, const void *data, int count);
int outputBlocking(STnode *node, const void *data, int count);

// How many bytes of earlier output the host has taken since the last query.
int queryBytesConsumedNonBlocking(STnode *node);
int queryBytesConsumedBlocking(STnode *node);
