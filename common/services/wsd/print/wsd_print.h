// wsd_print.h: the printer service of Web Services on Devices: the schema WS-Print of 2006/08.
#pragma once

#include "common/network/web_services/web_service.h"
#include "common/services/wsd/wsd_events.h"

constexpr char wsd_print_namespace[] = "http://schemas.microsoft.com/windows/2006/08/wdp/print";

extern const web_service wsd_print_service;

// After the network job manager, and before net_wsd_init().
void wsd_print_init();

// The thread that sends the service's events.
wsd_event_thread &wsd_print_events();
