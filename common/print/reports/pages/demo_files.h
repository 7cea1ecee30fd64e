// demo_files.h: the prebuilt demo page of each series. The build makes the files from this table.
#pragma once

#include <cstdint>

struct ipage_demo_file {
    std::uint8_t machine_type;
    const char *path;
    const char *series;  // as the page names it
};

// The first one serves every machine type that isn't listed.
constexpr ipage_demo_file ipage_demo_files[] = {
    {51, "/data/intpage/demo_k4100_series.prn", "K4100 Series"},
    {52, "/data/intpage/demo_k4150_series.prn", "K4150 Series"},
    {53, "/data/intpage/demo_ks4000_series.prn", "KS4000 Series"},
    {54, "/data/intpage/demo_ks4150_series.prn", "KS4150 Series"},
    {100, "/data/intpage/demo_k4200_series.prn", "K4200 Series"},
};
