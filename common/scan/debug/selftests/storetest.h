// storetest.h: the self-test of the scan data store, and of the table that keeps its names.
#pragma once

#include "common/scan/support/scan_errors.h"

SCANERR scands_test();
SCANERR strtable_test();
