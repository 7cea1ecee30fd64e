// panel_settings.h: what the page of menu settings asks the control panel, which defines it.
#pragma once

#include <cstdint>

struct ipage_copy_settings {
    std::uint32_t luminosity;  // 0 (lightest) to 4; 5 is automatic
    std::uint32_t paper_size;  // media_size_t
};

// The numbers are those that the panel stores, in its ui_scan_config_t and the copier's CopyConf.
struct ipage_panel_settings {
    struct {
        std::uint32_t resolution;  // 0 to 3 for 75, 150, 300 and 600 dpi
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
