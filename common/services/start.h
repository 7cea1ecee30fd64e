// start.h: the services that answer hosts on the network.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table discovery_services;  // with which hosts find the printer, and SNMP
// IPP, eSCL, WSD, and the printer's own e-mails and updates.
extern const start_table network_job_services;
