// smjob_config.h: what this product offers to network jobs. Another product changes only the tables
// behind this header.
#pragma once

#include <span>

#include "common/services/jobs/smjob_types.h"

// The supported values of an attribute, and the one that holds when a job doesn't choose. Without
// supported values the attribute doesn't apply to the job type.
template <typename Value>
struct smjob_choices {
    std::span<const Value> supported;
    Value preset{};
};
using smjob_keywords = smjob_choices<const char *>;

struct smjob_type_config {
    smjob_keywords compression;
    smjob_keywords format;
    smjob_choices<smjob_orientation_t> orientation;
    smjob_choices<smjob_resolution_t> resolution;
    smjob_keywords color_mode;
    smjob_choices<std::uint32_t> finishings;
    smjob_keywords print_scaling;
    smjob_keywords output_bin;
};
// Nothing applies to an unknown type.
const smjob_type_config &smjob_oem_config(smjob_type_t type);

struct smjob_common_config {
    smjob_choices<smjob_input_source_t> input_source;
    smjob_keywords sides;
    smjob_choices<smjob_quality_t> quality;
    smjob_keywords print_content_optimize;
    std::uint32_t default_copies, fewest_copies, most_copies;
    bool sheet_collate;
    std::span<const char *const> flatbed_icons, adf_icons;
    const char *geo_location;
    std::uint32_t pages_per_minute;

    // The same for every paper size
    std::uint32_t margin;  // in hundredths of a millimetre
    const char *media_source;
    const char *media_type;
};
const smjob_common_config &smjob_oem_config();

// The trays in the words of the Printer MIB, where "-2" means unknown.
struct smjob_input_tray {
    const char *type, *max_capacity, *level, *unit, *name, *media_weight, *media_color;
};
struct smjob_output_tray {
    const char *type, *max_capacity, *remaining, *unit, *name, *status;
    const char *stacking_order, *page_delivery;
};
extern const smjob_input_tray smjob_oem_input_tray;
extern const smjob_output_tray smjob_oem_output_tray;
