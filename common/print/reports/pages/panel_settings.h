// panel_settings.h: where the sections of the page of menu settings stand, and what it asks the
// control panel, which defines that.
#pragma once

#include <cstdint>

// The tops of the sections behind the first, in 1/600 inch.
constexpr int ipage_copy_section_y = 1774, ipage_id_card_section_y = 2902,
              ipage_bill_section_y = 3607, ipage_system_section_y = 4312;

struct ipage_copy_settings {
    std::uint32_t luminosity;  // 0 to copy_brightness_darkest, or copy_brightness_auto
    std::uint32_t paper_size;  // media_size_t
};

// The numbers are those that the panel stores, in its ui_scan_config_t (see panel_scan.h) and the
// copier's CopyConf.
struct ipage_panel_settings {
    struct {
        std::uint32_t resolution;  // scan_resolution_index
        std::uint8_t color;        // scan_color
        std::uint8_t format;       // scan_format
        std::uint8_t scope;        // scan_scope
    } scan;
    struct : ipage_copy_settings {
        std::uint8_t quality;      // copy_quality_t
        std::uint8_t zoom;         // copy_resize_t
        std::uint32_t percentage;  // of a zoom of the user's own choice
        std::uint16_t paper_type;  // media_type_t
    } copy;
    ipage_copy_settings id_card_copy, bill_copy;
};

ipage_panel_settings ui_get_settings_for_report();
