#include "common/panel/display/panel_display.h"

#include "common/panel/screens/panel_fixture.h"
#include "common/panel/texts/panel_texts.h"
#include "machine/panel/panel_reader.h"

class PanelDisplay : public still_panel_test {
protected:
    std::string show(panel_line line)
    {
        lcd_show_lines("", line);
        board.run_for(200ms);
        return machine::read_panel_line(board.panel(), 1);
    }
};

TEST_F(PanelDisplay, shows_every_text_whole)
{
    for (int i = 0; i < static_cast<int>(panel_text::count); ++i) {
        const char *text = panel_text_get(static_cast<panel_text>(i));
        EXPECT_LE(panel_text_cells(text), panel_cells) << text;
        // The display has Arabic letters in their joined forms.
        if (static_cast<panel_text>(i) != panel_text::arabic) {
            EXPECT_EQ(show(text), text);
        }
    }
}

TEST_F(PanelDisplay, writes_other_scripts)
{
    for (const char *text :
         {"Français Español", "Русский", "Авто", "简体中文", "下一页", "日本語カタカナ", "Türkçe"})
        EXPECT_EQ(show(text), text);
}

TEST_F(PanelDisplay, marks_the_choice_in_the_last_cell)
{
    EXPECT_EQ(show({"1.A4", true}), "1.A4           *");
}

// From the right: the first letter's initial form, a medial one, and the last letter's final form.
TEST_F(PanelDisplay, joins_arabic_letters_and_begins_at_the_right)
{
    panel_gui_set_align(true);
    EXPECT_EQ(show({"طبع", true}), "*            \uFECA\uFE92\uFEC3");
}

TEST_F(PanelDisplay, cuts_what_does_not_fit)
{
    EXPECT_EQ(show("12345678901234567890"), "1234567890123456");
    EXPECT_EQ(show("123456789012345中"), "123456789012345");
}
