// scan_menu.cpp: where the panel's scans go, and their settings.
#include "common/panel/menus/menu.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"

namespace {

// Used twice: it hides the other formats in the list and guards the setter of the format menu.
bool may_choose_format()
{
    return !scan_must_be_pdf();
}

// --- settings

constexpr panel_menu_item resolutions[] = {
    {panel_text::dpi_75, scan_75_dpi},
    {panel_text::dpi_150, scan_150_dpi},
    {panel_text::dpi_300, scan_300_dpi},
    {panel_text::dpi_600, scan_600_dpi},
};
// Resolution has a setter of its own, while color, format and scope are written through a pointer
// to their field in ui_scan_config_t.
constexpr panel_menu resolution_menu = {panel_text::resolution, resolutions,
                                        [] { return static_cast<int>(ui_scan_config().dpi); },
                                        [](int index) { ui_scan_config_set_dpi(index); }};

constexpr panel_menu_item colors[] = {
    {panel_text::color, scan_in_color},
    {panel_text::mono, scan_mono},
    {panel_text::grey, scan_grey},
};
constexpr panel_menu color_menu = {
    panel_text::scan_color, colors, [] { return int{ui_scan_config().colorMode}; },
    [](int color) { ui_scan_config_set(&ui_scan_config_t::colorMode, color); }};

// PDF has no condition, so the list is never empty: when scans must be PDF, it is the one item
// left.
constexpr panel_menu_item formats[] = {
    {panel_text::jpeg, scan_jpeg, may_choose_format},
    {panel_text::tiff, scan_tiff, may_choose_format},
    {panel_text::pdf, scan_pdf},
};
// The mark follows the format that the next scan will have, which can differ from the stored
// FileFormat while PDF is required.
constexpr panel_menu format_menu = {
    panel_text::file_format, formats, [] { return int{scan_format_of_next()}; },
    [](int format) {
        // While PDF is required the stored format is left alone. With JPEG stored, confirming the
        // lone PDF item changes nothing, and JPEG is there again once the choice is free.
        if (may_choose_format())
            ui_scan_config_set(&ui_scan_config_t::FileFormat, format);
    }};

// Legal and folio appear only on models with a feeder; the other scopes are offered on all models.
constexpr panel_menu_item scopes[] = {
    {panel_text::full_platen, scan_full_platen},
    {panel_text::a4, scan_a4},
    {panel_text::a5, scan_a5},
    {panel_text::b5, scan_b5},
    {panel_text::letter, scan_letter},
    {panel_text::legal, scan_legal, menu_has_feeder},
    {panel_text::folio, scan_folio, menu_has_feeder},
};
constexpr panel_menu scope_menu = {panel_text::scan_scope, scopes,
                                   [] { return int{ui_scan_config().docsize}; },
                                   [](int scope) {
                                       ui_scan_config_set(&ui_scan_config_t::docsize, scope);
                                       // The scope is stored first and the hint follows, so the
                                       // hint is a reminder and not a condition. It concerns the
                                       // same two sizes that the list ties to the feeder.
                                       if (scope == scan_legal || scope == scan_folio)
                                           panel_inform(panel_text::put_on_feeder);
                                   }};

constexpr panel_menu_item settings_items[] = {
    {.text = panel_text::resolution, .submenu = &resolution_menu},
    {.text = panel_text::scan_color, .submenu = &color_menu},
    {.text = panel_text::file_format, .submenu = &format_menu},
    {.text = panel_text::scan_scope, .submenu = &scope_menu},
};

// --- the destination

constexpr panel_menu_item destinations[] = {
    {panel_text::scan_to_pc, scan_to_pc},
    {.text = panel_text::scan_to_email,
     .value = scan_to_email,
     .is_shown = menu_has_network,
     .submenu = &mailbox_menu},
    {.text = panel_text::scan_to_ftp,
     .value = scan_to_ftp,
     .is_shown = menu_has_network,
     .run = panel_choose_server},
};
// The setter gets the first item alone: the others open lists that set the destination.
constexpr panel_menu destination_menu = {panel_text::scan_to, destinations,
                                         [] {
                                             // A group has no line of its own in the list. Mapping
                                             // scan_to_group to scan_to_email puts the mark on the
                                             // e-mail item; other destinations are passed on
                                             // unchanged.
                                             const scandesttype_t chosen = scan_choices.destination;
                                             return int{chosen == scan_to_group ? scan_to_email
                                                                                : chosen};
                                         },
                                         [](int) { scan_choices.destination = scan_to_pc; }};

// scan_settings_menu is defined further down, outside the namespace, so its address can be taken
// here only thanks to an earlier declaration.
constexpr panel_menu_item scan_items[] = {
    {.text = panel_text::scan_to, .submenu = &destination_menu},
    {.text = panel_text::scan_setting, .submenu = &scan_settings_menu},
};

}  // namespace

// This menu and the two below share start_pushscan, so a scan can be started from the settings
// too.
constexpr panel_menu scan_settings_menu = {
    .title = panel_text::scan_setting, .items = settings_items, .start = start_pushscan};
// Differs from merge_scan_menu in its title alone; a change to scan_items reaches both.
constexpr panel_menu single_scan_menu = {
    .title = panel_text::single_page, .items = scan_items, .start = start_pushscan};
constexpr panel_menu merge_scan_menu = {
    .title = panel_text::merge_scan, .items = scan_items, .start = start_pushscan};
