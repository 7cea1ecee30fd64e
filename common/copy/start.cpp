#include "common/copy/start.h"

#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/to_host/copy_to_host.h"

namespace {

// clang-format off
constexpr void (*copy[])() = {
    copyapp_init_copy_config,  // also loads the counters in which the scan manager counts its pages
    copyapp_init,
    copy_to_host_init,
};
// clang-format on

}  // namespace

constexpr start_table copy_services = copy;
