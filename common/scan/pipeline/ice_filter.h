// ice_filter.h: smooths the rows that PIE writes, in place, with a kernel of 3 x 3.
//
// A row is smoothed when the one below it is there, so the newest buffers are held back.
#pragma once

#include "common/scan/buffers/icebuf.h"

// The row that waits for the one below it, and the row above, may lie in two buffers. The stage
// before has to spare them.
constexpr int ice_filter_held_buffers = 2;

void ice_filter_open();
// Takes the next buffer; `last` says that no more come.
void ice_filter_add(icebuf *&buffer, bool last);
// The oldest buffer that is finished, or null. With a buffer, `last` tells whether it is the last
// one.
icebuf *ice_filter_take(bool &last);
// Frees what is held.
void ice_filter_close();
