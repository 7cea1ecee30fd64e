// menu_settings_page.cpp: what is set in the control panel's menus, in the panel's words.
#include "common/print/reports/pages/panel_settings.h"

#include <algorithm>
#include <span>

#include "common/base/debug/dbg.h"
#include "common/pages/job/copied_page.h"
#include "common/pages/media/media.h"
#include "common/pages/settings/copy_values.h"
#include "common/pages/settings/panel_scan.h"
#include "common/pages/settings/printvar.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/platform.h"

namespace {

// --- the words

struct setting_word {
    std::uint32_t value;
    std::string_view word;
};
// The last word stands for all other values, too.
using setting_words = std::span<const setting_word>;

std::string_view find_word(setting_words words, std::uint32_t value)
{
    auto found = std::ranges::find(words, value, &setting_word::value);
    return found == words.end() ? words.back().word : found->word;
}

constexpr setting_word scan_colors[] = {
    {scan_mono, "Mono"}, {scan_grey, "Grey"}, {scan_in_color, "Color"}};
constexpr setting_word file_formats[] = {
    {scan_jpeg, "JPEG"}, {scan_tiff, "TIFF"}, {scan_pdf, "PDF"}};
constexpr setting_word scan_scopes[] = {
    {scan_a4, "A4"},
    {scan_a5, "A5"},
    {scan_a5_landscape, "A5"},
    {scan_b5, "B5"},
    {scan_173_by_249_mm, "B5"},
    {scan_letter, "Letter"},
    {scan_legal, "Legal"},
    {scan_folio, "Folio"},
    {scan_full_platen, "Full Platen"},
};
constexpr setting_word qualities[] = {
    {copy_quality_text, "Text"},
    {copy_quality_mixed, "T + I"},
    {copy_quality_picture, "Image"},
    {copy_quality_auto, "Auto"},
};
constexpr setting_word zooms[] = {
    {copy_resize_none, "100%"},         {copy_a4_to_letter, "94% A4->LTR"},
    {copy_letter_to_a4, "97% LTR->A4"}, {copy_a5_to_a4, "141% A5->A4"},
    {copy_a5_to_b5, "122% A5->B5"},     {copy_b5_to_a4, "115% B5->A4"},
    {copy_a4_to_b5, "86% A4->B5"},      {copy_b5_to_a5, "81% B5->A5"},
    {copy_a4_to_a5, "70% A4->A5"},      {copy_resize_custom, "Custom"},
};
constexpr setting_word paper_types[] = {
    {media_type_labels, "Label"},         {media_type_transparency, "Transparency"},
    {media_type_envelope, "Envelope"},    {media_type_extra_heavy, "Card stock"},
    {media_type_thick, "Thick"},          {media_type_thin, "Thin"},
    {media_type_cardstock, "Card stock"}, {media_type_heavy, "Thick"},
    {media_type_light, "Thin"},           {media_type_plain, "Plain"},
};
constexpr setting_word copy_papers[] = {
    {media_a5, "A5"},
    {media_jis_b5, "B5"},
    {media_folio_alias, "Folio"},
    {media_folio, "Folio"},
    {media_a6, "A6"},
    {media_legal, "Legal"},
    {media_letter, "Letter"},
    {media_executive, "Executive"},
    {media_a4, "A4"},
};
constexpr setting_word print_papers[] = {
    {media_size_default, "Default"},
    {media_letter, "Letter"},
    {media_legal, "Legal"},
    {media_executive, "Executive"},
    {media_a5, "A5"},
    {media_jis_b5, "JIS B5"},
    {media_folio_alias, "Folio"},
    {media_envelope_10, "NO.10 Env"},
    {media_envelope_dl, "DL Env"},
    {media_envelope_c5, "C5 Env"},
    {media_envelope_c6, "C6 Env"},
    {media_iso_b5, "ISO B5"},
    {media_envelope_monarch, "Monarch Env"},
    {media_japanese_postcard, "JapanPostcard"},
    {media_a6, "A6"},
    {media_folio, "Folio"},
    {media_16k, "Big 16K"},
    {media_a4, "A4"},
};
constexpr setting_word switches[] = {{0, "Close"}, {1, "Open"}};
constexpr setting_word languages[] = {
    {ipage_traditional_chinese, "Traditional Chinese"},
    {ipage_chinese, "Chinese"},
    {ipage_italian, "Italian"},
    {ipage_russian, "Russian"},
    {ipage_french, "French"},
    {ipage_spanish, "Spanish"},
    {ipage_japanese, "Japanese"},
    {ipage_turkish, "Turkish"},
    {ipage_german, "German"},
    {ipage_english, "English"},
};

// --- the rows

class menu_settings_page {
public:
    menu_settings_page(ipage_writer &writer, ipage_language language)
        : writer_{writer}, language_{language}, rows_{writer, language}
    {
    }

    void draw_scan_settings(const ipage_panel_settings &settings);
    void draw_copy_settings(const ipage_panel_settings &settings);
    void draw_system_settings();
    void draw_paper_settings();

private:
    // `log` takes the value.
    int choice(std::string_view label, setting_words words, std::uint32_t value, const char *log)
    {
        ipage_log(log, value);
        return rows_.word(label, find_word(words, value));
    }
    void luminosity(std::uint32_t level, const char *log);
    void zoom(std::uint8_t preset, std::uint32_t percentage);

    ipage_writer &writer_;
    ipage_language language_;
    ipage_sections rows_;
};

void menu_settings_page::luminosity(std::uint32_t level, const char *log)
{
    constexpr int icon_x = 2864;
    ipage_log(log, level);
    if (level == copy_brightness_auto) {
        rows_.word("Luminosity", "Auto");
        return;
    }
    int y = rows_.word("Luminosity", "Custom");
    ipage_draw_level_icon(writer_, icon_x, y,
                          static_cast<int>(std::min(level, copy_brightness_darkest)));
}

void menu_settings_page::zoom(std::uint8_t preset, std::uint32_t percentage)
{
    // The page's layout gives the signs these places, which aren't where ipage_draw_text() would
    // put them in a single text.
    constexpr int bracket_x = 2851, character_pitch = 53;
    int y = choice("Zoom", zooms, preset, "Internal Page:zoom = %d\n");
    if (find_word(zooms, preset) != "Custom")
        return;
    char number[12];
    int length = dbg_snprintf(number, sizeof number, "(%d", percentage);
    int x = bracket_x + length * character_pitch;
    ipage_draw_text(writer_, ipage_item_size, bracket_x, y, number);
    ipage_draw_text(writer_, ipage_item_size, x, y, "%");
    ipage_draw_text(writer_, ipage_item_size, x + character_pitch, y, ")");
}

void menu_settings_page::draw_scan_settings(const ipage_panel_settings &settings)
{
    std::uint32_t resolution = settings.scan.resolution;
    if (resolution < std::size(scan_resolutions))
        resolution = scan_resolutions[resolution];
    rows_.section(ipage_first_section_y, "Scan Setting");
    rows_.number("Resolution", resolution, "Internal Page:resolution = %d DPI\n");
    choice("Scan Color", scan_colors, settings.scan.color, "Internal Page:Color mode = %d\n");
    choice("File Format", file_formats, settings.scan.format, "Internal Page:file format = %d\n");
    choice("Scan Scope", scan_scopes, settings.scan.scope, "Internal Page:scan scope = %d\n");
}

void menu_settings_page::draw_copy_settings(const ipage_panel_settings &settings)
{
    constexpr char paper_log[] = "Internal Page:paper size = %d\n";
    const auto &copy = settings.copy;
    rows_.section(ipage_copy_section_y, "Ordinary Copy Setting");
    choice("Image Quality", qualities, copy.quality, "Internal Page:image quality = %d\n");
    luminosity(copy.luminosity, "Internal Page:Luminosity = %d\n");
    zoom(copy.zoom, copy.percentage);
    choice("Paper Type", paper_types, copy.paper_type, "Internal Page:paper Type = %d\n");
    choice("Paper Size", copy_papers, copy.paper_size, paper_log);

    const struct {
        int top;
        std::string_view heading;
        const ipage_copy_settings &settings;
    } others[] = {
        {ipage_id_card_section_y, "ID Card Copy Setting", settings.id_card_copy},
        {ipage_bill_section_y, "Bill Copy Setting", settings.bill_copy},
    };
    for (const auto &kind : others) {
        rows_.section(kind.top, kind.heading);
        luminosity(kind.settings.luminosity, "Internal Page:copy Luminosity = %d\n");
        choice("Paper Size", copy_papers, kind.settings.paper_size, paper_log);
    }
}

void menu_settings_page::draw_system_settings()
{
    rows_.section(ipage_system_section_y, "System Set");
    choice("Toner save set", switches, plat_oem_settings().toner_save,
           "Internal Page:Ink saving = %d\n");
    rows_.word("Language Set", find_word(languages, language_));
    ipage_log("Internal Page:sleep time set = %d\n", plat_oem_settings().sleep_delay);
    rows_.minutes("Sleep Time Set", plat_oem_settings().sleep_delay);
}

void menu_settings_page::draw_paper_settings()
{
    std::uint32_t size = media_size_default;
    std::uint16_t type = media_type_default;
    std::uint8_t informs = 0;
    printvar_get_default_media_size(&size);
    printvar_get_default_media_type(&type);
    plat_get_paper_inform(&informs);
    choice("Paper Size", print_papers, size, "Internal Page:paper size = %d\n");
    choice("Paper Type", paper_types, type, "Internal Page:paper Type = %d\n");
    choice("Paper Inform", switches, informs, "Internal Page:Paper Inform = %d\n");
}

}  // namespace

int content_menu_setting_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:content_menu_setting_page\n");
    ipage_log_page_start(language);
    if (ipage_report_head(writer, language, "[  Menu Setting Information Page ]", 1)) {
        const ipage_panel_settings settings = ui_get_settings_for_report();
        menu_settings_page page{writer, language};
        page.draw_scan_settings(settings);
        page.draw_copy_settings(settings);
        page.draw_system_settings();
        if (plat_is_fb_usb_only() || plat_is_adf_usb_only())
            ipage_log("Internal Page:NO airprint\n");
        else
            page.draw_paper_settings();
    }
    return ipage_report_tail(writer);
}
