/*
 * Lists the start functions of the image drivers and of the generators in two tables, so that
 * start-up can run the drivers first.
 */
#include "common/imaging/start.h"

#include "common/devices/jbig/jbig.h"
#include "common/devices/pipp/pipp.h"
#include "common/devices/pipr/pipr.h"
#include "common/imaging/generators/generators.h"
#include "common/pages/modes/table_commands.h"

namespace {

// clang-format off
constexpr void (*imaging_device[])() = {
    jbig_init,
    pipr_init,
    pipp_init,
    color_table_commands_init,
};

constexpr void (*generator[])() = {
    generators_init,  // needs the drivers above
};
// clang-format on

}  // namespace

// The extern declarations in start.h give these constants external linkage; constexpr alone would
// keep them inside this file.
constexpr start_table imaging_device_services = imaging_device;
constexpr start_table generator_services = generator;
