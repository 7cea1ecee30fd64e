// scan_acl.h: the scanner's service commands: see docs/acl.md.
#pragma once

#include <cstdint>

enum scan_acl_code : std::uint16_t {
    acl_cal_scanner = 0x0103,
    acl_get_cal_stats = 0x0105,
    acl_scan_service = 0x3200,
};

// The first parameter of acl_scan_service.
enum scan_acl_service : std::uint32_t {
    scan_service_ping = 0,
    scan_service_get_shading_table = 1,
};

void scan_acl_register();
