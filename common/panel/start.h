// start.h: the control panel's services.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table panel_services;
