// start.h: the services of the foundation: base, files, system and devices.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table console_services;   // what a console needs
extern const start_table driver_services;    // the devices, and what hands data and messages around
extern const start_table platform_services;  // these need the settings
extern const start_table engine_device_services;
