// start.h: interfaces, and the services that know nothing of printing.
#pragma once

#include "common/base/startup/start_table.h"

// The interfaces, and the stored settings of the services.
extern const start_table network_interface_services;
extern const start_table network_server_services;  // time server client, web server
