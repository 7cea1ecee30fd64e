/*
 * Gathers the start functions of the print services into two tables, which start.h offers to the
 * rest of the program. Nothing is called here: a service is added by putting its function into the
 * list that fits.
 */
#include "common/print/start.h"

#include "common/pages/settings/printvar.h"
#include "common/print/engine/engine.h"
#include "common/print/manager/job_mgr.h"
#include "common/print/manager/print_mgr.h"
#include "common/print/parsers/cmd/cmd_parser.h"
#include "common/print/parsers/pcl/pcl_relay.h"
#include "common/print/parsers/raster/raster_parser.h"
#include "common/print/parsers/zjstream/zj_parser.h"
#include "common/print/reports/internal_page.h"
#include "common/print/toner/toner.h"
#include "common/print/video/print_video.h"
#include "common/print/video/video_driver.h"
#include "common/system/pipes/acl.h"

namespace {

// clang-format off
constexpr void (*print_command[])() = {
    acl_init,
    cmd_parser_init,
    toner_interface_init,
};

constexpr void (*print[])() = {
    printvar_init,
    job_mgr_init,
    print_mgr_init,
    engine_init,
    video_init,
    print_video_init,
    engine_lists_init,
    pcl_relay_init,
    internal_page_init,
    zj_parser_init,
    urf_parser_init,
};
// clang-format on

}  // namespace

// A constexpr variable is normally local to its file. The extern declarations in start.h, included
// above, are what make these two visible elsewhere.
constexpr start_table print_command_services = print_command;
constexpr start_table print_services = print;
