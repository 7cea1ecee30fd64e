// ui_sys_platform.h: the machine's settings, as the panel and the reports show them.
#pragma once

#include "common/system/platform/platform.h"

// In seconds.
inline std::uint16_t ui_sys_get_sleep_delay()
{
    return plat_oem_settings().sleep_delay;
}

inline bool ui_sys_get_ink_saving()
{
    return plat_oem_settings().toner_save != 0;
}
