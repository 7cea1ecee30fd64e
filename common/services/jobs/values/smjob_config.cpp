#include "common/services/jobs/values/smjob_config.h"

#include <iterator>

namespace {

constexpr const char *compressions[] = {"none", "gzip"};
constexpr const char *print_formats[] = {"image/urf", "application/octet-stream",
                                         "image/pwg-raster", "image/jpeg"};
constexpr const char *scan_formats[] = {"application/pdf", "image/jpeg"};
constexpr const char *fax_formats[] = {"application/octet-stream", "image/jpeg"};
constexpr smjob_orientation_t orientations[] = {
    SMJOB_ORIENTATION_PORTRAIT, SMJOB_ORIENTATION_LANDSCAPE, SMJOB_ORIENTATION_REVERSE_PORTRAIT,
    SMJOB_ORIENTATION_REVERSE_LANDSCAPE};
constexpr smjob_resolution_t fine[] = {{600, 600, SMJOB_RES_UNIT_DOTS_PER_INCH}};
constexpr smjob_resolution_t coarse[] = {{200, 200, SMJOB_RES_UNIT_DOTS_PER_INCH}};
constexpr const char *color_modes[] = {"auto", "monochrome", "auto-monochrome"};
constexpr const char *fax_color_modes[] = {"monochrome"};
constexpr std::uint32_t no_finishing[] = {3};  // "none" in IPP
constexpr const char *scalings[] = {"auto", "auto-fit", "fill", "fit", "none"};
constexpr const char *output_bins[] = {"face-down"};

// Indexed by smjob_type_t: unspecified, print, scan, received fax, fax to be sent.
constexpr smjob_type_config type_configs[] = {
    {},
    {
        .compression = {compressions, "none"},
        .format = {print_formats, "image/urf"},
        .orientation = {orientations, SMJOB_ORIENTATION_PORTRAIT},
        .resolution = {fine, fine[0]},
        .color_mode = {color_modes, "monochrome"},
        .finishings = {no_finishing, no_finishing[0]},
        .print_scaling = {scalings, "auto"},
        .output_bin = {output_bins, "face-down"},
    },
    {
        .compression = {compressions, "none"},
        .format = {scan_formats, "application/pdf"},
        .orientation = {orientations, SMJOB_ORIENTATION_PORTRAIT},
        .resolution = {fine, fine[0]},
    },
    {
        .compression = {compressions, "none"},
        .format = {fax_formats, nullptr},
        .orientation = {orientations, SMJOB_ORIENTATION_PORTRAIT},
        .resolution = {fine, fine[0]},
    },
    {
        .compression = {compressions, "none"},
        .format = {fax_formats, nullptr},
        .orientation = {orientations, SMJOB_ORIENTATION_PORTRAIT},
        .resolution = {coarse, coarse[0]},
        .color_mode = {fax_color_modes, "monochrome"},
    },
};

constexpr smjob_input_source_t input_sources[] = {
    SMJOB_INPUT_SOURCE_ADF, SMJOB_INPUT_SOURCE_ADF_DUPLEX, SMJOB_INPUT_SOURCE_PLATEN};
constexpr const char *sides[] = {"one-sided"};
constexpr smjob_quality_t qualities[] = {SMJOB_QUALITY_DRAFT, SMJOB_QUALITY_NORMAL,
                                         SMJOB_QUALITY_HIGH};
constexpr const char *optimizations[] = {"auto", "graphics", "photo", "text", "text-and-graphics"};
constexpr const char *flatbed_icons[] = {
    "/images/airprint_FB_48.png", "/images/airprint_FB_128.png", "/images/airprint_FB_512.png"};
constexpr const char *adf_icons[] = {"/images/airprint_ADF_48.png", "/images/airprint_ADF_128.png",
                                     "/images/airprint_ADF_512.png"};

constexpr smjob_common_config common_config = {
    .input_source = {input_sources, SMJOB_INPUT_SOURCE_PLATEN},
    .sides = {sides, "one-sided"},
    .quality = {qualities, SMJOB_QUALITY_NORMAL},
    .print_content_optimize = {optimizations, "auto"},
    .default_copies = 1,
    .fewest_copies = 1,
    .most_copies = 99,
    .sheet_collate = true,
    .flatbed_icons = flatbed_icons,
    .adf_icons = adf_icons,
    .geo_location = "geo:0.0",
    .pages_per_minute = 15,
    .margin = 500,
    .media_source = "main",
    .media_type = "stationery",
};

}  // namespace

const smjob_input_tray smjob_oem_input_tray = {
    .type = "removableTray",
    .max_capacity = "500",
    .level = "-2",
    .unit = "sheets",
    .name = "input-tray",
    .media_weight = "-2",
    .media_color = "white",
};

const smjob_output_tray smjob_oem_output_tray = {
    .type = "removableBin",
    .max_capacity = "500",
    .remaining = "-2",
    .unit = "sheets",
    .name = "output-tray",
    .status = "0",
    .stacking_order = "firstToLast",
    .page_delivery = "faceDown",
};

const smjob_type_config &smjob_oem_config(smjob_type_t type)
{
    return type_configs[type < std::size(type_configs) ? type : SMJOB_TYPE_UNSPECIFIED];
}

const smjob_common_config &smjob_oem_config()
{
    return common_config;
}
