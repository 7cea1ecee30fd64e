// start.h: the copier's settings, the copier itself, and copies to a host.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table copy_services;
