// wsd_config.h: what the product tells Windows computers about itself. The product defines it.
#pragma once

#include <cstdint>
#include <span>

// What a print ticket may ask for. The first value of a list is the default.
struct wsd_print_capabilities_t {
    using texts = std::span<const char *const>;

    texts compressions, formats;
    texts media_colors;
    texts directions, pages_per_sheet;  // of several pages on one sheet
    texts orientations, qualities, sides;
    int resolution;  // in dots per inch, both ways
    int max_copies, max_priority;
    int pages_per_minute, pages_per_minute_color;
};

struct wsd_config_vals {
    bool default_enabled;
    const char *manufacturer, *manufacturer_url;
    const char *model_url;                // its support page
    const char *printer_id, *scanner_id;  // URIs
    wsd_print_capabilities_t print;
    const char *consumable_type;
    int tray_capacity;  // in sheets
    int tray_level;     // in percent; no sensor measures it
};
const wsd_config_vals &wsd_oem_get_config();

// These return null for what has no name. The codes are those of common/pages/media/media.h, and
// consumables are numbered from 0.
const char *wsd_oem_media_size_name(std::uint32_t code);
const char *wsd_oem_media_type_name(std::uint16_t code);
const char *wsd_oem_colorant_name(unsigned consumable);
