// resource_mgr.h: what only one job can have at a time, and the module that it belongs to.
#pragma once

#include <cstdint>

#include "common/system/router.h"

enum resource_id : std::uint32_t { resource_cmd_parser = 4 };

// Returns 1.
int rm_register_resource(resource_id resource, MODULE_ID owner);
