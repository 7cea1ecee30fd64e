#include "common/scan/support/scan_hw_error.h"

namespace {

scan_hw_error hw_error = ScannerHWError_None;

}  // namespace

scan_hw_error scan_get_hw_error()
{
    return hw_error;
}

void scan_set_hw_error(scan_hw_error code)
{
    hw_error = code;
}

bool scan_is_online()
{
    return hw_error == ScannerHWError_None;
}
