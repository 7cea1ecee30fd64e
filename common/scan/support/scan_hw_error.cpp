#include "common/scan/support/scan_hw_error.h"

namespace {

std::uint8_t hw_error = ScannerHWError_None;

}  // namespace

std::uint8_t scan_get_hw_error()
{
    return hw_error;
}

void scan_set_hw_error(std::uint8_t code)
{
    hw_error = code;
}

bool scan_is_online()
{
    return hw_error == ScannerHWError_None;
}
