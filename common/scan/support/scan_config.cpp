#include "common/scan/support/scan_config.h"

namespace {

std::uint32_t scan_config = 0;

}  // namespace

std::uint32_t scan_get_debug_flags()
{
    return scan_config;
}

void scan_set_debug_flags(std::uint32_t flags)
{
    scan_config = flags;
}

void scan_set_debug_flag(std::uint32_t flags, bool on)
{
    scan_config = on ? scan_config | flags : scan_config & ~flags;
}
