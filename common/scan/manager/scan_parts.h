// scan_parts.h: the parts of the scanner that the scan task starts.
#pragma once

#include <span>

#include "common/scan/support/scan_errors.h"

// In the order of their start. One that fails may have recorded why, with scan_set_hw_error(). The
// others behind it aren't started then.
std::span<SCANERR (*const)()> scan_parts();
