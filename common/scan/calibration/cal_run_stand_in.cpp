// cal_run_stand_in.cpp: scans without shading correction, until the calibration is there.
#include "common/scan/calibration/cal_run.h"

SCANERR cal_load_from_cache(std::uint32_t, scan_cmode, bool, std::uint8_t, std::uint32_t)
{
    return SCANERR_NONE;
}

SCANERR cal_cisx_start(const scanvar &)
{
    return SCANERR_NO_ENTRY;
}

SCANERR prnudsnu_sanity_check(scan_cmode)
{
    return SCANERR_NONE;
}

void cal_pic_bypass_all() {}

void cal_done() {}

bool cal_get_too_many_bad_pixels()
{
    return false;
}

void cal_set_too_many_bad_pixels(bool) {}

bool cal_get_shading_table(std::uint32_t, scan_cmode, cal_shading_table &)
{
    return false;
}
