// wsd.h: Web Services on Devices: Windows finds the printer, prints on it and scans from it without
// a driver disk.
//
//   common/network/web_services   messages, discovery, subscriptions
//   wsd_jobs.h, wsd_events.h      what printing and scanning share
//   print/                        the printer service
//   scan/                         the scanner service
//
// This module starts the device, and keeps its settings.
#pragma once

#include <string>

// After the services, which register themselves.
void net_wsd_init();

bool wsd_get_enabled();
// Starts or ends the device. Returns 0, or -1 when the change holds for this run only.
int wsd_set_enabled(bool enabled);

// "HOST (MODEL)", as the names were when it was first asked for: it is stored then.
std::string wsd_get_friendly_name();
