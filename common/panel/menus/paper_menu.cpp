// paper_menu.cpp: which paper lies in the tray.
#include "common/pages/media/media.h"
#include "common/panel/menus/menu.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_print.h"

namespace {

// Each value is the media code itself, which set_size casts back and stores, so a new line needs a
// real media_size_t. The menu and the question share this table, and a change shows in both.
constexpr panel_menu_item sizes[] = {
    {panel_text::a4, media_a4},
    {panel_text::letter, media_letter},
    {panel_text::jis_b5, media_jis_b5},
    {panel_text::iso_b5, media_iso_b5},
    {panel_text::a5, media_a5},
    {panel_text::a6, media_a6},
    {panel_text::executive, media_executive},
    {panel_text::japanese_postcard, media_japanese_postcard},
    {panel_text::legal, media_legal},
    {panel_text::folio, media_folio},
    {panel_text::envelope_10, media_envelope_10},
    {panel_text::envelope_dl, media_envelope_dl},
    {panel_text::envelope_c5, media_envelope_c5},
    {panel_text::envelope_c6, media_envelope_c6},
    {panel_text::envelope_monarch, media_envelope_monarch},
    {panel_text::big_16k, media_16k},
};

// Texts and codes don't match word for word: card stock is stored as media_type_extra_heavy. The
// table is also handed out below as paper_type_items.
constexpr panel_menu_item types[] = {
    {panel_text::plain, media_type_plain},
    {panel_text::thick, media_type_thick},
    {panel_text::envelope, media_type_envelope},
    {panel_text::transparency, media_type_transparency},
    {panel_text::card_stock, media_type_extra_heavy},
    {panel_text::label, media_type_labels},
    {panel_text::thin, media_type_thin},
};

int get_size()
{
    return ui_sys_print_get_default_media_size();
}

// The menus work with plain ints. The cast holds because the number comes from the values in
// sizes.
void set_size(int size)
{
    ui_sys_print_set_default_media_size(static_cast<media_size_t>(size));
}

int get_type()
{
    return ui_sys_print_get_default_media_type();
}

void set_type(int type)
{
    ui_sys_print_set_default_media_type(static_cast<media_type_t>(type));
}

constexpr panel_menu size_menu = {panel_text::paper_size, sizes, get_size, set_size};
constexpr panel_menu type_menu = {panel_text::paper_type, types, get_type, set_type};

constexpr panel_menu_item paper_items[] = {
    {.text = panel_text::paper_size, .submenu = &size_menu},
    {.text = panel_text::paper_type, .submenu = &type_menu},
};

// --- the same as questions, when paper was put in

constexpr panel_menu type_question = {.title = panel_text::paper_type,
                                      .items = types,
                                      .get = get_type,
                                      .set = set_type,
                                      .is_question = true,
                                      .ending_events = UI_EVT_TRAY_PAPER_REMOVED};
// After a size is chosen, next_question leads on to the type, so type_question has to be defined
// above. Both questions end when the paper is taken out again, since the answer would then
// describe an empty tray.
constexpr panel_menu size_question = {.title = panel_text::paper_size,
                                      .items = sizes,
                                      .get = get_size,
                                      .set = set_size,
                                      .is_question = true,
                                      .ending_events = UI_EVT_TRAY_PAPER_REMOVED,
                                      .next_question = &type_question};

// "Yes" opens the chain: size first, then type. "No" has neither a submenu nor a value of its own,
// and leaves the stored size and type as they are.
constexpr panel_menu_item answers[] = {
    {.text = panel_text::yes, .submenu = &size_question},
    {panel_text::no},
};

}  // namespace

// A view of the table and not a copy; it stays valid because types lives as long as the program.
constexpr std::span<const panel_menu_item> paper_type_items = types;
// The menu reaches the same getters and setters as paper_question below, but without its ending
// event, so it can be used whether or not paper lies in the tray.
constexpr panel_menu paper_menu = {panel_text::paper_setting, paper_items};
constexpr panel_menu paper_question = {.title = panel_text::ask_reset_paper,
                                       .items = answers,
                                       .is_question = true,
                                       .ending_events = UI_EVT_TRAY_PAPER_REMOVED};
