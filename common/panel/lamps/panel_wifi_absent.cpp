// panel_wifi_absent.cpp: no Wi-Fi module is fitted.
#include "common/panel/lamps/panel_wifi.h"

panel_wifi_link panel_wifi_get_link()
{
    return Link_Down;
}

bool panel_wifi_wps_runs()
{
    return false;
}

bool panel_wifi_uses_pin()
{
    return false;
}

void panel_wifi_stop() {}
void panel_wifi_stop_wps() {}
void panel_wifi_connect() {}
void panel_wifi_begin_wps() {}
void panel_wifi_open_access_point() {}
