// oid_cmd.h: the commands that read and write OIDs.
#pragma once

#include <functional>

#include "common/settings/oid/oid.h"

// Calls the reader for each registered OID, module by module. It may take its time: OIDs can be
// read and written meanwhile. (In oid.cpp, which keeps them.)
void oid_list(const std::function<void(const oid_callback_entry_t &entry)> &reader);

void oid_cmd_init();
