// cancel.h: where long computations give way to the host, and learn that they are no longer wanted.
#pragma once

#include "interpreter/host/host.h"

// Calls the host's interrupt point. True when the user has cancelled the job; the flag stays set
// for the language to find.
inline bool hostIsCancelled()
{
    host().interruptPoint();
    return host().InfGetCancelFlag() != 0;
}
