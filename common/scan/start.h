// start.h: the scanner, and what sends its pages on.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table scan_services;
