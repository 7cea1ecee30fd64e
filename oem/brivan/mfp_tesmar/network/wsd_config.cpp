// wsd_config.cpp: what Windows computers are told about this printer over WSD.
#include "common/services/wsd/wsd_config.h"

#include <algorithm>
#include <iterator>

#include "common/pages/media/media.h"

namespace {

constexpr const char *none[] = {"None"};
constexpr const char *unknown[] = {"unknown"};
constexpr const char *directions[] = {"RightDown"};
constexpr const char *orientations[] = {"Portrait", "Landscape"};
constexpr const char *qualities[] = {"Normal"};
constexpr const char *sides[] = {"OneSided"};

constexpr wsd_config_vals config{
    .default_enabled = true,
    .manufacturer = "Brivan",
    .manufacturer_url = "https://www.brivan.example/",
    .model_url = "https://www.brivan.example/support",
    .printer_id = "http://www.brivan.example/printer",
    .scanner_id = "http://www.brivan.example/WSD/Scanner",
    .print = {.compressions = none,
              .formats = unknown,
              .media_colors = unknown,
              .directions = directions,
              .pages_per_sheet = {},
              .orientations = orientations,
              .qualities = qualities,
              .sides = sides,
              .resolution = 600,
              .max_copies = 999,
              .max_priority = 100,
              .pages_per_minute = 15,
              .pages_per_minute_color = 0},
    .consumable_type = "Toner",
    .tray_capacity = 250,  // IPP and SNMP say 500
    .tray_level = 100,
};

constexpr struct {
    media_type_t type;
    const char *name;
} media_types[] = {
    {media_type_default, "anySupportedType"},
    {media_type_plain, "stationery"},
    {media_type_transparency, "transparency"},
    {media_type_light, "stationery-lightweight"},
    {media_type_heavy, "stationery-heavyweight"},
    {media_type_labels, "labels"},
    {media_type_envelope, "envelope"},
    {media_type_any, "unknown"},
};

constexpr const char *colorants[] = {"Black", "Cyan", "Yellow", "Magenta"};

}  // namespace

const wsd_config_vals &wsd_oem_get_config()
{
    return config;
}

// Most sizes have the same names as in other protocols.
const char *wsd_oem_media_size_name(std::uint32_t code)
{
    switch (code) {
    case media_size_default:
        return "any";
    case media_16k:
        return "custom_16k_195x270mm";
    case media_envelope_c6:
        return nullptr;  // not offered over WSD
    default:
        const media_size_row *size = media_size_find(code);
        return size ? size->pwg_name : nullptr;
    }
}

const char *wsd_oem_media_type_name(std::uint16_t code)
{
    auto found = std::ranges::find_if(media_types, [=](auto &row) { return row.type == code; });
    return found == std::end(media_types) ? nullptr : found->name;
}

const char *wsd_oem_colorant_name(unsigned consumable)
{
    return consumable < std::size(colorants) ? colorants[consumable] : nullptr;
}
