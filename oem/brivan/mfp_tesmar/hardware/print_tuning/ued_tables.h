// ued_tables.h: what the error diffusion's tunable settings start from.
#pragma once

#include "common/devices/config/ued_config.h"

extern const ued_cfg_t ued_two_bit_defaults;
