// internal.h: what the layer's own sources share.
#pragma once

#include "kits/posix/posix.h"

// Leaves a result in the calling thread's error word when it is an error.
int px_result(int result);

// How long a kernel call may wait until the deadline, in ticks.
std::uint32_t px_ticks_until(const px_time *deadline);
