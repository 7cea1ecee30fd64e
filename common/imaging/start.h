// start.h: the drivers of the image hardware, and the generators that use them.
#pragma once

#include "common/base/startup/start_table.h"

// The JBIG blocks, both print pipelines, and the commands for the colour tables.
extern const start_table imaging_device_services;
extern const start_table generator_services;  // after those
