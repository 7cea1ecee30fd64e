// pipe_stand_in.cpp: refuses every scan, until the pipeline is there.
#include "common/scan/pipeline/pipe.h"

SCANERR pipe_onetime_init()
{
    return SCANERR_NONE;
}

pipe_rows pipe_calc_rows(std::uint32_t expected_rows)
{
    return {expected_rows, expected_rows};
}

SCANERR pipe_start(std::uint32_t, const pipe_rows &, std::uint32_t)
{
    return SCANERR_NOT_IMPLEMENTED;
}

SCANERR pipe_wait()
{
    return SCANERR_NOT_IMPLEMENTED;
}

void pipe_cancel() {}

void pipe_close() {}
