// start.h: the copier. Its settings come earlier: copyapp_init_copy_config().
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table copy_services;
