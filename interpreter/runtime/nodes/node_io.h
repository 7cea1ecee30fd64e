// node_io.h: how nodes read their job and answer its host.
//
// Results are byte counts, or a node event when the input or output has come to an end; then the
// node's status says so too. NODE_INPUT_QUOTA_EXCEEDED is no end: consume, then read on.
#pragma once

#include <cstdint>

struct STnode;

// The next bytes of the input, in `data`. They are delivered again after NODE_CONSUME_RESET unless
// they were consumed. Blocking reads wait for bytes, at most `timeout` milliseconds (0: forever).
int inputNonBlocking(STnode *node, const std::uint8_t **data);
int inputBlocking(STnode *node, const std::uint8_t **data, std::uint32_t timeout);

// Done with `count` bytes; or NODE_CONSUME_RESET, or NODE_CONSUME_EOJ.
int inputConsume(STnode *node, int count);

// Return the count of bytes taken, at least 1 when blocking. With an event for `count` and no data
// they tell the channel of it.
int outputNonBlocking(STnode *node, const void *data, int count);
int outputBlocking(STnode *node, const void *data, int count);

// How many bytes of earlier output the host has taken since the last query.
int queryBytesConsumedNonBlocking(STnode *node);
int queryBytesConsumedBlocking(STnode *node);
