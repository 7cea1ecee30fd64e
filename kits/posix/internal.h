// internal.h: what the layer's own sources share.
#pragma once

#include "kits/posix/posix.h"

// Returns `result`, and leaves it in the calling thread's error word when it is an error.
int px_result(int result);

// The `wait` of a kernel call that may last until the deadline: ticks, TX_NO_WAIT when it has
// passed, or TX_WAIT_FOREVER without one.
std::uint32_t px_ticks_until(const px_time *deadline);
