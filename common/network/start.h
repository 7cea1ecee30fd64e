// start.h: interfaces, and the services that know nothing of printing.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table network_interface_services;
extern const start_table network_server_services;
