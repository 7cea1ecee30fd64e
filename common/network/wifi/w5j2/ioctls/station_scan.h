// station_scan.h: scans that a caller plans.
#pragma once

#include "common/network/wifi/w5j2/card/requests.h"

// Takes a user_scan_config, or the beginning of one, and waits for the scan's end. Returns 0 or -1.
int wosl_user_scan(dlan_interface &iface, byte_span plan);
