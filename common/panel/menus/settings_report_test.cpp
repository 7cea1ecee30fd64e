/*
 * Checks the printed page of the panel's settings from the stored value to the text on paper. Each
 * test stores settings or switches the model, then builds the page and looks up rows by their
 * height. The fixture first initialises the stores that the page draws on. The order within a test
 * matters, because a built page keeps its texts and doesn't follow later changes.
 */
#include "common/copy/settings/copy_conf.h"
#include "common/pages/settings/printvar.h"
#include "common/panel/screens/scan_choices.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/panel_settings.h"
#include "common/print/reports/report_fixture.h"
#include "common/settings/oid/oid.h"

class MenuSettingsPage : public report_test {
protected:
    void SetUp() override
    {
        report_test::SetUp();
        oid_controller_init();
        printvar_init();
        copyapp_init_copy_config();
        mfp_uiapp_scan_config_init();
    }

    page_texts page(ipage_language language = ipage_english)
    {
        return build(content_menu_setting_page, language).at(0);
    }
};

TEST_F(MenuSettingsPage, shows_what_the_menus_have_stored)
{
    constexpr int resolution_y = settings_row_y(ipage_first_section_y, 0),
                  luminosity_y = settings_row_y(ipage_copy_section_y, 1),
                  zoom_y = settings_row_y(ipage_copy_section_y, 2),
                  bill_paper_y = settings_row_y(ipage_bill_section_y, 1),
                  language_y = settings_row_y(ipage_system_section_y, 1),
                  paper_inform_y = settings_row_y(ipage_system_section_y, 5);
    // One value from each kind of store is set, so the English page shows that scan, copy and bill
    // copy settings reach their own sections.
    ui_scan_config_set_dpi(scan_600_dpi);
    copyapp_nvram_set_brightness(copy_brightness_auto);
    copyapp_nvram_set_resize(copy_resize_custom, 125);
    copyapp_set_fp_Billcopy_paper_size(media_a6);
    page_texts english = page();
    EXPECT_EQ(english.row(resolution_y), "Resolution|:|600");
    EXPECT_EQ(english.row(luminosity_y), "Luminosity|:|Auto");
    EXPECT_EQ(english.row(zoom_y), "Zoom|:|Custom|(125|%)");
    EXPECT_EQ(english.row(bill_paper_y), "Paper Size|:|A6");
    EXPECT_EQ(english.row(language_y), "Language Set|:|English");
    EXPECT_EQ(english.last_y(), paper_inform_y);

    // A fixed brightness is printed as the word for manual, not as its number.
    constexpr std::uint32_t darker = 3;
    copyapp_nvram_set_brightness(darker);
    // A named zoom prints its own percentage: 100 is passed here, yet the row must read 115%.
    copyapp_nvram_set_resize(copy_b5_to_a4, 100);
    page_texts chinese = page(ipage_chinese);
    EXPECT_EQ(chinese.row(luminosity_y), "浓度|:|手动");
    EXPECT_EQ(chinese.row(zoom_y), "缩放|:|115% B5->A4");
    EXPECT_EQ(chinese.row(language_y), "语言设置|:|简体中文");
}

// A size without a word of its own would show as A4.
TEST_F(MenuSettingsPage, has_a_word_for_every_paper)
{
    constexpr int paper_size_y = settings_row_y(ipage_system_section_y, 3);
    for (const media_size_row &size : media_sizes) {
        // The setter takes a pointer, so the code needs a variable of its own.
        const std::uint32_t code = size.code;
        printvar_set_default_media_size(&code);
        // Compares two truths: the row reads A4 exactly when the code is media_a4. That catches a
        // size that falls back to A4 as well as A4 losing its word, and size.name tells which one
        // failed.
        EXPECT_EQ(page().row(paper_size_y) == "Paper Size|:|A4", code == media_a4) << size.name;
    }
}

TEST_F(MenuSettingsPage, ends_with_the_sleep_time_on_a_model_without_a_network)
{
    constexpr std::uint32_t ks4000 = series_ks4000 | machine_has_fb;
    // Row 2 is the last one here, while the page in the first test runs on to row 5.
    constexpr int sleep_time_y = settings_row_y(ipage_system_section_y, 2);
    become(ks4000);
    EXPECT_EQ(page().last_y(), sleep_time_y);
}
