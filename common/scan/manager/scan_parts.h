// scan_parts.h: the parts of the scanner that the scan task starts.
#pragma once

#include <span>

#include "common/scan/support/scan_errors.h"

// In the order of their start. One that fails has recorded the scanner's hardware error.
std::span<SCANERR (*const)()> scan_parts();
