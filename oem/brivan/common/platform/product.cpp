// product.cpp: the names that the product goes by. The build's tool that makes the prebuilt pages
// uses this file, too.
#include "common/system/platform/product.h"

#include "common/system/platform/platform.h"

namespace {

// Reports print these names as they stand, with all their blanks.
constexpr product_report_series report_series[] = {
    {series_k4100, "K4300-  K4100   Series"}, {series_k4150, "K4150   Series"},
    {series_ks4000, "KS4000 Series"},         {series_ks4150, "KS4150   Series"},
    {series_k4200, "K4200   Series"},         {series_ks4200, "KS4200 Series"},
};

constexpr product_demo_page demo_pages[] = {
    {series_k4100, "/data/intpage/demo_k4100_series.prn", "K4100 Series"},
    {series_k4150, "/data/intpage/demo_k4150_series.prn", "K4150 Series"},
    {series_ks4000, "/data/intpage/demo_ks4000_series.prn", "KS4000 Series"},
    {series_ks4150, "/data/intpage/demo_ks4150_series.prn", "KS4150 Series"},
    {series_k4200, "/data/intpage/demo_k4200_series.prn", "K4200 Series"},
};

}  // namespace

constinit const product_names product{
    .maker = "Brivan",
    .scan_folder = "/Brivan_image/",
    .scan_software = "Brivan Scan Writer",
    .hotspot_device = "iot_AP",
    .setup_site = "setup.brivan.example",
    .setup_site_in_china = "m.setup.brivan.example",
    .report_series = report_series,
    .demo_pages = demo_pages,
};
