// passes_stand_in.cpp: refuses single passes of the sensor, until the pipeline is there.
#include "common/scan/manager/scanlib.h"

SCANERR scanlib2_setup()
{
    return SCANERR_NOT_IMPLEMENTED;
}

SCANERR scanlib2_run(std::uint32_t)
{
    return SCANERR_NOT_IMPLEMENTED;
}

void scanlib2_done() {}
