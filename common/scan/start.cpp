#include "common/scan/start.h"

#include "common/scan/manager/scanman.h"

namespace {

// clang-format off
constexpr void (*scan[])() = {
    scanman_init,
};
// clang-format on

}  // namespace

constexpr start_table scan_services = scan;
