// start.h: what hosts ask of the printer.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table discovery_services;
extern const start_table network_job_services;
