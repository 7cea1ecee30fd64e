// storetest.h: the self-test of the scan data store, and of the table that keeps its names.
#pragma once

#include "common/scan/support/scan_errors.h"

// Both halt on a fault. The first returns an error when it can't run, since the store is full.
SCANERR scands_test();
SCANERR strtable_test();
