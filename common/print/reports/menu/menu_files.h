// menu_files.h: the prebuilt pages of the menu structure report: page 2, and the whole chart of a
// model without a scanner. The build makes the files from this table.
#pragma once

#include "common/print/reports/menu/menu_tree.h"
#include "common/system/platform/platform.h"

struct menu_file_family {
    const char *name;
    menu_model features = 0;        // menu_feeder or 0
    std::uint8_t machine_type = 0;  // a machine_series; 0: several, so that the pages name none
};

constexpr menu_file_family menu_whole_chart_files = {"mfpusb"};

// The first that suits the model is taken.
constexpr menu_file_family menu_page_2_files[] = {
    {.name = "KS4000", .machine_type = series_ks4000},
    {.name = "mfpusbairprint"},
    {.name = "KS4150", .features = menu_feeder, .machine_type = series_ks4150},
    {.name = "adfusb", .features = menu_feeder},
};

struct menu_file_path {
    char text[64];
};

// Each family has four files, by the model's language and region.
constexpr menu_file_path menu_path_of(const menu_file_family &family, menu_model model)
{
    const std::string_view pieces[] = {"/data/intpage/",
                                       family.name,
                                       "_menu_struct",
                                       model & menu_in_chinese ? "" : "_en",
                                       model & menu_europe ? "_europe" : "",
                                       ".prn"};
    menu_file_path path{};
    char *end = path.text;
    for (std::string_view piece : pieces)
        end += piece.copy(end, piece.size());
    return path;
}
