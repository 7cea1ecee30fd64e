// start.h: the services between the data of a job and the sheet.
#pragma once

#include "common/base/startup/start_table.h"

// Service commands, shell commands in print jobs, and the toner interface. They also start when no
// settings can be stored.
extern const start_table print_command_services;
// All others.
extern const start_table print_services;
