#include "common/scan/start.h"

#include "common/scan/manager/scanman.h"
#include "common/scan/test_input/icefile_app.h"
#include "common/scan/to_browser/http_scan.h"
#include "common/scan/to_file/scan_to_file.h"
#include "common/scan/to_host/scan_app.h"

namespace {

// clang-format off
constexpr void (*scan[])() = {
    scanman_init,
    ScanAppInit,
    icefileapp_onetime_init,
    http_scan_init,
    scan_to_file_init,
};
// clang-format on

}  // namespace

constexpr start_table scan_services = scan;
