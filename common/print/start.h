// start.h: the services between the data of a job and the sheet.
#pragma once

#include "common/base/startup/start_table.h"

// Service commands, which work without stored settings too.
extern const start_table print_command_services;
extern const start_table print_services;
