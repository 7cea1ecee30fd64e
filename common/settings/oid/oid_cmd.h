// oid_cmd.h: the commands that read and write OIDs.
#pragma once

#include <functional>

#include "common/settings/oid/oid.h"

// Gives all that are registered, module by module. The reader may take its time: OIDs can be read
// and written meanwhile.
void oid_list(const std::function<void(const oid_callback_entry_t &entry)> &reader);

void oid_cmd_init();
