// cancel.h: lets long computations yield to the host, and tells them of a cancelled job.
#pragma once

#include "interpreter/host/host.h"

// Calls the host's interrupt point. True when the user has cancelled the job; the flag stays set
// for the language to find.
inline bool hostIsCancelled()
{
    host().interruptPoint();
    return host().InfGetCancelFlag() != 0;
}
