// product.h: the names that the product goes by, beside those of each machine (platform.h). The
// product defines them.
#pragma once

#include <cstdint>
#include <span>

// A row for each type of machine (plat_get_machine_type()). The first one stands for every type
// that isn't listed.
struct product_report_series {
    std::uint8_t machine_type;
    const char *name;  // at the head of the reports
};
struct product_demo_page {
    std::uint8_t machine_type;
    const char *path;  // the build makes the file
    const char *series;
};

template <typename Row>
const Row &product_find_row(std::span<const Row> rows, std::uint8_t machine_type)
{
    for (const Row &row : rows) {
        if (row.machine_type == machine_type)
            return row;
    }
    return rows.front();
}

struct product_names {
    const char *maker;
    const char *scan_folder;     // on FTP servers, where the user names none. With "/" at both ends
    const char *scan_software;   // in TIFF files; 19 characters at most
    const char *hotspot_device;  // how its own network calls itself in Wi-Fi Protected Setup
    // Host names of the sites that the Wi-Fi wizard's QR code leads to.
    const char *setup_site, *setup_site_in_china;
    std::span<const product_report_series> report_series;
    std::span<const product_demo_page> demo_pages;
};
extern const product_names product;
