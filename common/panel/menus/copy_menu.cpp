// copy_menu.cpp: the settings of the copies that are chosen.
#include "common/copy/settings/copy_scales.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/language.h"
#include "common/panel/screens/screen.h"
#include "common/scan/mechanism/adf_sensors.h"

namespace {

CopyConf &conf = copy_choices.conf;

// --- the settings that each kind of copy has for itself

struct kind_settings {
    std::uint32_t CopyConf::*brightness;
    bool (*save_brightness)(std::uint32_t value);
    std::uint32_t CopyConf::*paper_size;
    bool (*save_paper_size)(std::uint32_t value);
};

// In the order of copy_kind_t.
constexpr kind_settings kinds[] = {
    {&CopyConf::brightness, copyapp_nvram_set_brightness, &CopyConf::paper_size, copy_choose_paper},
    {&CopyConf::id_brightness, copyapp_nvram_set_id_brightness, &CopyConf::id_paper_size,
     copyapp_set_fp_idcopy_paper_size},
    {&CopyConf::bill_brightness, copyapp_nvram_set_bill_brightness, &CopyConf::bill_paper_size,
     copyapp_set_fp_Billcopy_paper_size},
};

const kind_settings &settings()
{
    return kinds[copy_choices.kind];
}

bool is_normal()
{
    return copy_choices.kind == copy_kind_normal;
}

// --- luminosity

int get_brightness()
{
    return static_cast<int>(conf.*settings().brightness);
}

void set_brightness(int value)
{
    conf.*settings().brightness = value;
    settings().save_brightness(value);
}

constexpr panel_menu_item bars[] = {
    {panel_text::bars_1, 0}, {panel_text::bars_2, 1}, {panel_text::bars_3, 2},
    {panel_text::bars_4, 3}, {panel_text::bars_5, 4},
};
// The automatic brightness is the middle one.
int get_bar()
{
    constexpr int middle = 2;
    return get_brightness() == copy_brightness_auto ? middle : get_brightness();
}
constexpr panel_menu bar_menu = {.title = panel_text::custom,
                                 .items = bars,
                                 .get = get_bar,
                                 .set = set_brightness,
                                 .has_levels = true};

constexpr int any_bar = 0;  // marks the item that leads to the bars
constexpr panel_menu_item luminosity_items[] = {
    {.text = panel_text::custom, .value = any_bar, .submenu = &bar_menu},
    {panel_text::automatic, copy_brightness_auto},
};
constexpr panel_menu luminosity_menu = {
    panel_text::luminosity, luminosity_items,
    [] { return get_brightness() == copy_brightness_auto ? copy_brightness_auto : any_bar; },
    set_brightness};

// --- zoom. A layout has its own.

bool has_no_layout()
{
    return copy_choices.layout == 0;
}

void set_preset(int resize)
{
    const copy_scale *scale = copy_scale_find(resize);  // null for copy_resize_none
    copy_choose_zoom(resize, 100, scale ? scale->paper : media_a4);
}

std::uint32_t change_percentage(std::uint32_t percentage, int step)
{
    std::uint32_t next = percentage + step;
    if (next < copy_min_percentage)
        return copy_max_percentage;
    return next > copy_max_percentage ? copy_min_percentage : next;
}

uiapp_state_t choose_percentage(uiapp_state_t state)
{
    constexpr int step = 5;
    bool has_preset = has_no_layout() && conf.resize != copy_resize_custom;
    std::uint32_t percentage = has_preset ? 100 : copy_zoom_percentage();
    panel_screen screen{state, screen_is_menu};
    while (screen.next()) {
        bool may_change = has_no_layout();
        if (screen.key == KEY_RETURN)
            screen.leave(UI_STATE_STAY);
        else if (screen.key == KEY_MENU)
            screen.leave(UI_STATE_MENU);
        else if (screen.key == KEY_START)
            panel_menu_start();
        else if (may_change && (screen.key == KEY_UP || screen.key == KEY_UP_HOLD))
            percentage = change_percentage(percentage, step);
        else if (may_change && (screen.key == KEY_DOWN || screen.key == KEY_DOWN_HOLD))
            percentage = change_percentage(percentage, -step);
        else if (may_change && screen.key == KEY_OK) {
            conf.collate = 0;
            conf.manual_duplex = 0;
            copy_choose_zoom(copy_resize_custom, percentage, media_a4);
            if (menu_has_feeder())
                panel_inform(panel_text::put_on_flatbed);
        }
        if (!screen.draws())
            continue;
        bool is_chosen = copy_zoom_percentage() == percentage;
        lcd_show_lines(panel_text_get(panel_text::custom),
                       {panel_percentage(percentage), is_chosen});
    }
    return screen.result();
}

constexpr panel_menu_item zooms[] = {
    {panel_text::zoom_100, copy_resize_none, has_no_layout},
    {panel_text::zoom_141, copy_a5_to_a4, has_no_layout},
    {panel_text::zoom_122, copy_a5_to_b5, has_no_layout},
    {panel_text::zoom_115, copy_b5_to_a4, has_no_layout},
    {panel_text::zoom_97, copy_letter_to_a4, has_no_layout},
    {panel_text::zoom_94, copy_a4_to_letter, has_no_layout},
    {panel_text::zoom_86, copy_a4_to_b5, has_no_layout},
    {panel_text::zoom_81, copy_b5_to_a5, has_no_layout},
    {panel_text::zoom_70, copy_a4_to_a5, has_no_layout},
    {.text = panel_text::custom, .value = copy_resize_custom, .run = choose_percentage},
};
constexpr panel_menu zoom_menu = {
    panel_text::zoom, zooms,
    [] { return has_no_layout() ? int{conf.resize} : int{copy_resize_custom}; }, set_preset};

// --- several images on a sheet, or one on several

int get_layout(std::uint8_t first, std::uint8_t last)
{
    std::uint8_t layout = copy_choices.layout;
    return layout >= first && layout <= last ? layout : 0;
}

int get_n_up()
{
    return get_layout(copy_resize_2up, copy_resize_4up_portrait);
}

int get_clone()
{
    return get_layout(copy_resize_clone_2x2, copy_resize_clone_4x4);
}

int get_poster()
{
    return get_layout(copy_poster_2x2, copy_poster_4x4);
}

// "Close" ends this menu's own layout only.
template <int (*get)()>
void set_layout(int layout)
{
    if (layout != 0 || get() != 0)
        copy_choose_layout(layout);
}

void set_poster(int layout)
{
    set_layout<get_poster>(layout);
    if (layout != 0 && menu_has_feeder())
        panel_inform(panel_text::put_on_flatbed);
}

constexpr panel_menu_item n_ups[] = {
    {panel_text::close, 0},
    {panel_text::two_in_1, copy_resize_2up},
    {panel_text::four_in_1_landscape, copy_resize_4up},
    {panel_text::four_in_1_portrait, copy_resize_4up_portrait},
};
constexpr panel_menu n_up_menu = {panel_text::n_in_1, n_ups, get_n_up, set_layout<get_n_up>};

constexpr panel_menu_item clones[] = {
    {panel_text::close, 0},
    {panel_text::grid_2x2, copy_resize_clone_2x2},
    {panel_text::grid_3x3, copy_resize_clone_3x3},
    {panel_text::grid_4x4, copy_resize_clone_4x4},
};
constexpr panel_menu clone_menu = {panel_text::clone, clones, get_clone, set_layout<get_clone>};

constexpr panel_menu_item posters[] = {
    {panel_text::close, 0},
    {panel_text::grid_2x2, copy_poster_2x2},
    {panel_text::grid_3x3, copy_poster_3x3},
    {panel_text::grid_4x4, copy_poster_4x4},
};
constexpr panel_menu poster_menu = {panel_text::poster, posters, get_poster, set_poster};

// --- quality. Copies that are kept in memory are made in the automatic one: collated ones, and
// posters.

bool has_all_qualities()
{
    return !conf.collate && get_poster() == 0;
}

constexpr panel_menu_item qualities[] = {
    {panel_text::automatic, copy_quality_auto},
    {panel_text::text_and_image, copy_quality_mixed, has_all_qualities},
    {panel_text::image, copy_quality_picture, has_all_qualities},
    {panel_text::text, copy_quality_text, has_all_qualities},
};
constexpr panel_menu quality_menu = {panel_text::image_quality, qualities,
                                     [] { return int{conf.quality}; },
                                     [](int quality) {
                                         conf.quality = quality;
                                         copyapp_nvram_set_quality(quality);
                                     }};

// --- what needs the feeder

void ask_for_feeder(bool on)
{
    if (on && !adf_get_paper_present())
        panel_inform(panel_text::put_on_feeder);
}

constexpr panel_menu collate_menu = {panel_text::collate, panel_switches,
                                     [] { return int{conf.collate}; },
                                     [](int on) {
                                         copy_choose_collate(on);
                                         ask_for_feeder(on);
                                     }};
constexpr panel_menu duplex_menu = {panel_text::manual_duplex, panel_switches,
                                    [] { return int{conf.manual_duplex}; },
                                    [](int on) {
                                        copy_choose_manual_duplex(on);
                                        ask_for_feeder(on);
                                    }};

// --- paper

// Paper smaller than A4 and Letter: not for layouts, and for ID cards only by their arrangement.
bool fits_small_paper()
{
    return copy_choices.kind == copy_kind_bill || (is_normal() && has_no_layout());
}

// Paper longer than the glass: copied from the feeder, and without a custom zoom.
bool fits_long_paper()
{
    return is_normal() && has_no_layout() && menu_has_feeder() && conf.resize != copy_resize_custom;
}

void set_paper_size(int size)
{
    conf.*settings().paper_size = size;
    settings().save_paper_size(size);
    if (copy_choices.kind == copy_kind_id_card && copy_choices.id_mode == copy_id_mode_a5)
        copy_choices.id_mode = copy_id_mode_full;
    if (size == media_legal || size == media_folio_alias)
        panel_inform(panel_text::put_on_feeder);
}

constexpr panel_menu_item paper_sizes[] = {
    {panel_text::a4, media_a4},
    {panel_text::letter, media_letter},
    {panel_text::b5, media_jis_b5, fits_small_paper},
    {panel_text::a5, media_a5, fits_small_paper},
    {panel_text::a6, media_a6, fits_small_paper},
    {panel_text::executive, media_executive, fits_small_paper},
    {panel_text::legal, media_legal, fits_long_paper},
    {panel_text::folio, media_folio_alias, fits_long_paper},
};
constexpr panel_menu size_menu = {panel_text::paper_size, paper_sizes,
                                  [] { return static_cast<int>(conf.*settings().paper_size); },
                                  set_paper_size};

const panel_menu type_menu = {panel_text::paper_type, paper_type_items,
                              [] { return int{conf.media_type}; },
                              [](int type) {
                                  conf.media_type = type;
                                  copyapp_nvram_set_media_type(type);
                              }};

constexpr panel_menu_item paper_items[] = {
    {.text = panel_text::paper_size, .submenu = &size_menu},
    {.text = panel_text::paper_type, .is_shown = is_normal, .submenu = &type_menu},
};
constexpr panel_menu copy_paper_menu = {panel_text::paper_setting, paper_items};

// --- ID cards

void set_id_mode(int mode)
{
    copy_choices.id_mode = mode;
    if (mode == copy_id_mode_a5) {
        conf.id_paper_size = media_a5;
        panel_inform(panel_text::a5_port_feed, panel_text::print);
    } else if (conf.id_paper_size == media_a5) {
        conf.id_paper_size = media_a4;
    }
}

constexpr panel_menu_item arrangements[] = {
    {panel_text::full_up_down, copy_id_mode_full},
    {panel_text::half_up_down, copy_id_mode_half},
    {panel_text::half_left_right, copy_id_mode_side_by_side},
    {panel_text::a5_length, copy_id_mode_a5},
};
constexpr panel_menu arrangement_menu = {panel_text::arrangement, arrangements,
                                         [] { return int{copy_choices.id_mode}; }, set_id_mode};

constexpr panel_menu correction_menu = {panel_text::auto_correction, panel_switches,
                                        [] { return int{conf.auto_deskew}; },
                                        [](int on) {
                                            conf.auto_deskew = on;
                                            copyapp_set_fp_auto_deskew(on);
                                        }};

// --- the menus

constexpr panel_menu_item normal_items[] = {
    {.text = panel_text::image_quality, .submenu = &quality_menu},
    {.text = panel_text::luminosity, .submenu = &luminosity_menu},
    {.text = panel_text::zoom, .submenu = &zoom_menu},
    {.text = panel_text::n_in_1, .submenu = &n_up_menu},
    {.text = panel_text::clone, .submenu = &clone_menu},
    {.text = panel_text::poster, .submenu = &poster_menu},
    {.text = panel_text::collate, .is_shown = menu_has_feeder, .submenu = &collate_menu},
    {.text = panel_text::manual_duplex, .is_shown = menu_has_feeder, .submenu = &duplex_menu},
    {.text = panel_text::paper_setting, .submenu = &copy_paper_menu},
};
constexpr panel_menu_item id_items[] = {
    {.text = panel_text::arrangement, .submenu = &arrangement_menu},
    {.text = panel_text::luminosity, .submenu = &luminosity_menu},
    {.text = panel_text::paper_setting, .submenu = &copy_paper_menu},
    {.text = panel_text::auto_correction, .submenu = &correction_menu},
};
constexpr panel_menu_item bill_items[] = {
    {.text = panel_text::luminosity, .submenu = &luminosity_menu},
    {.text = panel_text::paper_setting, .submenu = &copy_paper_menu},
};

// In the order of copy_kind_t.
constexpr panel_menu menus[] = {
    {.title = panel_text::copy_setting, .items = normal_items, .start = CP_start},
    {.title = panel_text::copy_setting, .items = id_items, .start = CP_start},
    {.title = panel_text::copy_setting, .items = bill_items, .start = CP_start},
};

}  // namespace

const panel_menu &copy_menu()
{
    return menus[copy_choices.kind];
}
