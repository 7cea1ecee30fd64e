// product.cpp: also goes into the build's tool that makes the prebuilt pages.
#include "common/system/platform/product.h"

namespace {

constexpr product_report_series report_series[] = {
    {51, "K4300-  K4100   Series"}, {52, "K4150   Series"},  {53, "KS4000 Series"},
    {54, "KS4150   Series"},        {100, "K4200   Series"}, {101, "KS4200 Series"},
};

constexpr product_demo_page demo_pages[] = {
    {51, "/data/intpage/demo_k4100_series.prn", "K4100 Series"},
    {52, "/data/intpage/demo_k4150_series.prn", "K4150 Series"},
    {53, "/data/intpage/demo_ks4000_series.prn", "KS4000 Series"},
    {54, "/data/intpage/demo_ks4150_series.prn", "KS4150 Series"},
    {100, "/data/intpage/demo_k4200_series.prn", "K4200 Series"},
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
