// start.h: the services that answer hosts on the network.
#pragma once

#include "common/base/startup/start_table.h"

// SNMP, and those with which hosts find the printer.
extern const start_table discovery_services;
// IPP, eSCL, WSD, and the printer's own e-mails and updates.
extern const start_table network_job_services;
