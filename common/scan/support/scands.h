// scands.h: the scan data store: numbers by name. The scanner publishes its state here:
//
//     scanner_state      see below
//     adf_paper_present, adf_paper_jam, adf_paper_nopick    0 or 1
//
// It also reads what "scan ds set" has set for a test. Those names stand where they are read,
// beside scands_get(). The store is empty after power-on.
//
// Any thread may use it, interrupt handlers may not. A name has 1 to 32 letters, digits and "_",
// and doesn't begin with a digit. Any other is refused with SCANERR_INVALID_PARAM.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

enum scanner_state : std::int32_t {
    SCANNER_STARTING = 1,
    SCANNER_READY = 2,
    SCANNER_SCANNING = 3,
    SCANNER_POWER_SAVE = 5,
};

// SCANERR_NO_ENTRY: nobody has set it; `value` stays as it is.
SCANERR scands_get(const char *name, std::int32_t &value);
// `value` is the default when nobody has set it.
SCANERR scands_get_or_default(const char *name, std::int32_t &value, std::int32_t default_value);
// SCANERR_NO_ENTRY or SCANERR_OUT_OF_MEMORY: the store has no room for a new name.
SCANERR scands_set(const char *name, std::int32_t value);
// SCANERR_NO_ENTRY: there is none of that name.
SCANERR scands_delete(const char *name);
// Lists all in the scan log.
void scands_dump();

// For the scan task's start: empties the store. SCANERR_OUT_OF_MEMORY: there is no room for names.
SCANERR scands_init();
