/*
 * Empty hooks for the scanner's life: each does nothing, and those with a result report success.
 */
#include "common/scan/sensor/scan_hooks.h"

SCANERR scan_hook_init()
{
    return SCANERR_NONE;
}

SCANERR scan_hook_power_up()
{
    return SCANERR_NONE;
}

SCANERR scan_hook_power_save()
{
    return SCANERR_NONE;
}

SCANERR scan_hook_halt_check()
{
    return SCANERR_NONE;
}

void scan_hook_scanning(bool) {}
