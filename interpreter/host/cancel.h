// cancel.h: lets long computations yield to the host, and tells them of a cancelled job.
#pragma once

#include "interpreter/host/host.h"

// True when the user has cancelled the job. The flag stays set for the language to find.
inline bool hostYieldAndCheckCancel()
{
    host().interruptPoint();
    return host().InfGetCancelFlag() != 0;
}
