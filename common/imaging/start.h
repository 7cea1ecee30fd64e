// start.h: the image hardware and the generators that use it.
#pragma once

#include "common/base/startup/start_table.h"

extern const start_table imaging_device_services;
extern const start_table generator_services;
