/*
 * Operates the printer by its panel: the tests press keys by name, let the board run for a while,
 * and compare the display or the stored settings with what is expected. A small class hierarchy
 * adds what the tests share, from entering an item by its text to walking a whole table in step
 * with the display and filling the address book. The last part needs no keys and measures the
 * texts themselves, with the language as a parameter. Many expectations depend on the exact place
 * of the cursor, so the order of the key presses matters throughout.
 */
#include <string>

#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wps/wps.h"
#include "common/pages/media/media.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/language.h"
#include "common/panel/screens/panel_fixture.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/system_interface/ui_sys_wireless.h"
#include "common/system/platform/platform.h"

// The base of the tests that find their way by the texts on the display and not by an item's
// number, so they don't depend on which items the model hides.
class Menus : public panel_test {
protected:
    static constexpr auto notice_time = 4s;  // after which a notice has gone

    // Goes down until the item is shown, and enters it.
    void enter(const std::string &item)
    {
        // Stops after 20 presses, so that a missing item fails the test instead of hanging it. The
        // text may be any part of the display, so it must not also occur in the title or in an
        // item that comes earlier.
        for (int i = 0; i < 20 && look().find(item) == std::string::npos; ++i)
            press("down");
        // A failed ASSERT returns from this helper only: OK isn't pressed, but the test that
        // called it goes on.
        ASSERT_THAT(look(), testing::HasSubstr(item));
        press("ok");
    }
};

// Walks through a menu and all below it, in the table and on the display together.
class MenuWalk : public Menus {
protected:
    // The display must already show the menu with its first item. Each turn compares one item,
    // goes through its submenu if it has one, and moves down, so the table and the cursor stay in
    // step.
    void walk(const panel_menu &menu)
    {
        unsigned number = 0;
        EXPECT_THAT(look(), testing::StartsWith(panel_text_get(menu.title)));
        // Levels have no numbers to compare, so only the title is checked. The cursor has not been
        // moved, and the caller can go back as usual.
        if (menu.has_levels)
            return;
        for (const panel_menu_item &item : menu.items) {
            // Skipped without a key press, as the cursor passes over hidden items by itself and
            // gives them no number.
            if (item.is_shown && !item.is_shown())
                continue;
            ++number;
            std::string shown = look();
            std::string text = panel_text_get(item.text);
            // Cuts blanks off the end, which the display need not show. For "abc  " the last other
            // character is at 2, so 3 characters stay; for a text of blanks alone, npos + 1 is 0
            // and nothing stays.
            text = text.substr(0, text.find_last_not_of(' ') + 1);
            // The display has Arabic letters in their joined forms.
            if (item.text != panel_text::arabic) {
                EXPECT_THAT(shown, testing::HasSubstr(std::to_string(number) + "." + text));
            }
            ++items_seen;
            if (item.submenu) {
                press("ok");
                walk(*item.submenu);
                // The menu above has kept its cursor, so the display is back at the same item and
                // the next press goes on from there.
                press("back");
            }
            press("down");
        }
        // After the last item comes the first.
        EXPECT_THAT(look(), testing::HasSubstr("1."));
    }

    int items_seen = 0;  // a minimum shows that the walk has reached the menus below, too
};

TEST_F(MenuWalk, finds_every_item_of_the_main_menu)
{
    press("menu");
    walk(main_menu);
    EXPECT_GT(items_seen, 80);
}

TEST_F(MenuWalk, finds_every_copy_setting)
{
    press("ok");
    walk(copy_menu());
    // The first walk takes the copies that the panel begins with, and these keys choose the other
    // two kinds. copy_menu() is called again for each, since its result depends on the kind.
    for (const char *key : {"id", "bill"}) {
        press("copy");
        press(key);
        press("ok");
        walk(copy_menu());
    }
    EXPECT_GT(items_seen, 60);
}

// Relies on the order in paper_menu: the sizes come first, then the types. Each size in the media
// table must be offered exactly once. For the types the test goes the other way: each one offered
// must be known, but a known type may be left out of the menu.
TEST(PaperMenu, offers_every_paper)
{
    for (const media_size_row &size : media_sizes) {
        EXPECT_EQ(std::ranges::count(paper_menu.items[0].submenu->items,
                                     static_cast<int>(size.code), &panel_menu_item::value),
                  1)
            << size.name;
    }
    for (const panel_menu_item &type : paper_menu.items[1].submenu->items)
        EXPECT_TRUE(media_type_is_known(static_cast<std::uint32_t>(type.value))) << type.value;
}

TEST_F(Menus, store_the_sleep_time)
{
    press("menu");
    enter("System set");
    enter("Sleep time set");
    enter("15min");
    // The setting is in seconds: 15 min are 900.
    EXPECT_EQ(plat_oem_settings().sleep_delay, 900);
    // The menu is still open after the choice, and the mark in the last of the 16 cells shows that
    // its getter already returns the new value.
    EXPECT_THAT(look(), testing::EndsWith("3. 15min       *"));
}

TEST_F(Menus, change_the_language)
{
    press("menu");
    enter("System set");
    enter("Language set");
    enter("Deutsch");
    // Asks for the language itself, because the texts on the display have changed with it.
    EXPECT_EQ(mfp_panel_language_get(), language_german);
}

TEST_F(Menus, tell_why_wifi_refused_somebody)
{
    press("menu");
    enter("System set");
    enter("Network info");
    enter("WiFi info.");
    wps_set_state(WPS_STATE_PIN_KNOWN);
    enter("WiFi status");
    EXPECT_THAT(look(), testing::EndsWith("PIN was guessed"));
    press("back");
    // The PIN state set above isn't taken back, so the second visit also shows that a wrong
    // passphrase is told in preference to it.
    wifi_sta_set_bad_passphrase(true);
    enter("WiFi status");
    EXPECT_THAT(look(), testing::EndsWith("Wrong passphrase"));
}

TEST_F(Menus, offer_a_pin_when_the_network_refuses_the_passphrase)
{
    // Without the cable, the wireless station is what is left to connect with.
    order("unplug");
    ui_sys_wireless_station_set_enabled(true);
    press("menu");
    enter("System set");
    enter("Network set");
    enter("Wireless conf.");
    // The flag stays set while the station is associating again. The PIN mode has to be reachable
    // in just this state, so both are set before the item is looked for.
    wifi_sta_set_bad_passphrase(true);
    wifi_sta_set(WLAN_ASSOCIATING);  // it is just tried again
    board.run_for(1s);
    enter("WPS PIN mode");
    board.run_for(5s);
    EXPECT_THAT(look(), testing::StartsWith("Linking WPS..."));
    order("tap wifi long");  // ends the search, but leaves the station on
    board.run_for(5s);
    EXPECT_TRUE(ui_sys_wireless_station_get_enabled());
}

TEST_F(Menus, close_a_minute_after_the_last_key)
{
    // With 900 s until sleep, the printer can't fall asleep during the test, and the menu must
    // close by its own time. It is still open after 50 s and gone after 65 s.
    plat_set_sleep_delay(900);
    press("menu");
    EXPECT_THAT(look(), testing::StartsWith("Menu setting"));
    board.run_for(50s);
    EXPECT_THAT(look(), testing::StartsWith("Menu setting"));
    board.run_for(15s);
    EXPECT_THAT(look(), testing::StartsWith("100%"));
}

TEST_F(Menus, print_a_report)
{
    press("menu");
    enter("Info. report");
    enter("Prt Info Page");
    // No key is pressed from here on: the panel has to find its way back to the copy home by
    // itself once the report is printed.
    EXPECT_TRUE(wait_for_sheets(1));
    ASSERT_TRUE(wait_until_idle());
    board.run_for(1s);
    EXPECT_THAT(look(), testing::StartsWith("100%"));
}

// Collating drops a custom zoom, which is copied from the glass. Legal paper needs the feeder.
TEST_F(Menus, store_no_zoom_that_does_not_go_with_the_paper)
{
    press("ok");
    enter("Zoom");
    enter("Custom");
    // One string can hold several keys, which are pressed one after the other. These change the
    // custom zoom and store it.
    press("down ok");
    board.run_for(notice_time);
    // Goes to the copy home first, so that the menu is opened from its top again.
    press("copy ok");
    enter("Collate");
    enter("Open");
    board.run_for(notice_time);
    press("back");
    enter("Paper setting");
    enter("Paper size");
    enter("Legal");
    // Reads what is stored and not what the display shows: Legal must have been taken over, and
    // the zoom must be gone with it.
    const CopyConf stored = copyapp_nvram_get_saved_copy_conf();
    EXPECT_EQ(stored.paper_size, media_legal);
    EXPECT_EQ(stored.resize, copy_resize_none);

    copyapp_nvram_set_resize(copy_resize_custom, 70);  // by a host
    board.run_for(notice_time);
    // Leaves the copy home for the ID cards and returns. The home must then show 100% and not the
    // 70% that was stored behind the panel's back.
    EXPECT_THAT(press("id copy"), testing::StartsWith("100%"));
}

TEST_F(Menus, put_the_percent_sign_first_in_turkish)
{
    // Set directly and not through the menu. From here on, the items have to be looked for by
    // their Turkish names.
    mfp_panel_language_set(language_turkish, true);
    EXPECT_THAT(look(), testing::StartsWith("%100 "));
    press("ok");
    enter("Ölçek");
    EXPECT_THAT(look(), testing::HasSubstr(" %100 "));
    enter("Özel");
    // One press raises the zoom by 5, from 100 to 105.
    EXPECT_THAT(press("up"), testing::HasSubstr("%105"));
}

TEST_F(Menus, keep_one_layout_of_copies)
{
    press("ok");
    enter("Clone");
    enter("3X3");
    // Clone and N-in-1 are different menus but share one field, so the later choice replaces the
    // earlier one.
    EXPECT_EQ(copy_choices.layout, copy_resize_clone_3x3);
    press("back");
    enter("N-in-1");
    enter("2-in-1");
    EXPECT_EQ(copy_choices.layout, copy_resize_2up);
    press("back");
    press("back");
    // Two pages on a sheet leave each of them half the area. Its sides shrink by the root of 2, to
    // about 0.707, which the home shows as 70%.
    EXPECT_THAT(look(), testing::StartsWith("70%"));
}

TEST_F(Menus, keep_the_arrangement_of_id_cards)
{
    press("id");
    press("ok");
    enter("Arrangement");
    enter("Half up&down");
    // Changes to ordinary copies and back, as the arrangement has to outlast a change of the kind.
    press("copy");
    press("id");
    EXPECT_EQ(copy_choices.id_mode, copy_id_mode_half);
}

TEST_F(Menus, store_scan_settings)
{
    press("scan");
    press("ok");
    enter("Scan setting");
    enter("Resolution");
    enter("600dpi");
    // Checked in the configuration that the scans use, not on the display.
    EXPECT_EQ(ui_scan_config().dpi, scan_600_dpi);
}

TEST_F(Menus, begin_at_the_middle_bar_when_the_brightness_is_automatic)
{
    press("ok");
    enter("Luminosity");
    enter("Auto");
    // Up leads from the automatic setting to the item before it, and OK opens the bars. Had the
    // getter returned a value that no level has, the cursor would stand on the first level; three
    // bars of five show that it returns the middle one.
    press("up ok");
    EXPECT_THAT(look(), testing::HasSubstr("▮▮▮▯▯"));
}

// 86% is the zoom from A4 to B5. Two pages on a sheet need A4, which is stored without a zoom.
TEST_F(Menus, forget_a_zoom_whose_paper_a_layout_has_changed)
{
    press("ok");
    enter("Zoom");
    enter("86%");
    // Starts again from the copy home, so the zoom has been stored before the layout is chosen.
    press("copy ok");
    enter("N-in-1");
    enter("2-in-1");
    // Neither the 86% nor the 70% of two pages on a sheet may be left after the change to ID cards
    // and back.
    EXPECT_THAT(press("id copy"), testing::StartsWith("100%"));
}

// The key Stop shows what an entry holds. Of a long name, the list mostly shows the end.
class AddressMenus : public Menus {
protected:
    // Each test begins in the menu "Scan to", with the address book still as the fixture has set
    // it up.
    void SetUp() override
    {
        Menus::SetUp();
        press("scan");
        press("ok");
        enter("Scan to");
    }

    // Entries are numbered in the order in which they are added, and the tests count on it: the
    // first one has place 0 and is shown as 01.
    void add_contact(std::string_view name, std::string_view email)
    {
        tAddress_Book_Contact_Content contact{.inuse = 1};
        addrbook_contact_write(contact, addrbook_name, name);
        addrbook_contact_write(contact, addrbook_email, email);
        ASSERT_EQ(addrbook_contact_add(contact), 0);
    }

    // `members` are places in the address book, counted from 0, so the contacts have to be added
    // before the group.
    void add_group(std::string_view name, std::initializer_list<std::uint8_t> members)
    {
        tAddress_Book_Contact_Group_Content group{.inuse = 1};
        addrbook_group_write_name(group, name);
        for (std::uint8_t member : members)
            addrbook_group_add_member(group, member);
        ASSERT_EQ(addrbook_group_add(group), 0);
    }
};

TEST_F(AddressMenus, choose_a_contact)
{
    enter("Scan to Email");
    // With an empty address book, OK gives a notice instead of a list. The notice has to go before
    // the next key is pressed.
    EXPECT_EQ(press("ok"), "Set on Webpage\nEmail Add.");
    board.run_for(notice_time);

    add_contact("Ann", "ann@example.org");
    add_contact("Archibald the Third", "archie@example.org");
    EXPECT_EQ(press("ok"), "Email Add.\n01 Ann");
    EXPECT_EQ(press("stop"), "Mail Add.:\nann@example.org");
    press("back");
    // Of the 16 cells, the number and its blank take 3 and the mark takes 1, which leaves 12 for
    // the end of the name: "ld the Third".
    EXPECT_EQ(press("down"), "Email Add.\n02 ld the Third");
    EXPECT_EQ(press("ok"), "Email Add.\n02 ld the Third*");
    EXPECT_EQ(scan_choices.destination, scan_to_email);
    // Choosing the second contact must leave no mark on the first.
    EXPECT_EQ(press("up"), "Email Add.\n01 Ann");
}

// The choice has to be kept by entry and not by name, or both lines would be marked.
TEST_F(AddressMenus, mark_only_the_chosen_one_of_two_contacts_with_one_name)
{
    add_contact("Ann", "ann@example.org");
    add_contact("Ann", "ann@example.com");
    enter("Scan to Email");
    press("ok");
    EXPECT_EQ(press("ok"), "Email Add.\n01 Ann         *");
    EXPECT_EQ(press("down"), "Email Add.\n02 Ann");
}

TEST_F(AddressMenus, show_where_names_in_wide_letters_differ)
{
    // A wide letter takes two cells, so the 12 cells for a name hold six of them. The first name
    // has ten, and its last six are shown. The other two names share their last six letters, so
    // their ends would look the same, and the list has to show the beginning.
    add_contact("北京分公司财务部张三", "zhang@example.org");
    add_contact("北京华联科技有限公司", "beijing@example.org");
    add_contact("上海天元科技有限公司", "shanghai@example.org");
    enter("Scan to Email");
    EXPECT_EQ(press("ok"), "Email Add.\n01 司财务部张三");
    EXPECT_THAT(press("down"), testing::StartsWith("Email Add.\n02 北京华联"));
}

TEST_F(AddressMenus, show_the_words_in_which_long_names_differ)
{
    // Each name stands with the part that the list must show. Berlin and Munich differ at the end,
    // so the end is shown. The workstations end alike in "(first floor)", so the beginning is
    // shown: with number and blank, "Workstation 1" fills 3 + 13 = 16 cells. Between the
    // Oberhauseners only the middle differs. What is shown depends on the other names in the list,
    // so a new case can change the result of the old ones.
    constexpr std::pair<const char *, const char *> cases[] = {
        {"Accounting dept. Berlin", "dept. Berlin"},
        {"Accounting dept. Munich", "dept. Munich"},
        {"Workstation 1 (first floor)", "Workstation 1"},
        {"Workstation 2 (first floor)", "Workstation 2"},
        {"Oberhausener, Ann (Example Ltd)", "Ann (Example"},
        {"Oberhausener, Bob (Example Ltd)", "Bob (Example"},
        {"Administration front office", "Administratio"},
        {"Administration Miller", "ation Miller"},
        {"Accommodation front office", "Accommodation"},
        {"Accommodation Baker", "dation Baker"},
        {"Maria Schmidt-Hofmann", "Maria Schmidt"},
        {"Anna Maria Schmidt-Hofmann", "Anna Maria Sc"},
    };
    for (auto [name, part] : cases)
        add_contact(name, "office@example.org");
    enter("Scan to Email");
    press("ok");
    // The list keeps the order in which the contacts were added, so one press for each case is
    // enough.
    for (auto [name, part] : cases) {
        EXPECT_THAT(look(), testing::EndsWith(part)) << name;
        press("down");
    }
}

TEST_F(AddressMenus, forget_a_contact_that_has_changed_and_any_when_the_printer_sleeps)
{
    add_contact("Ann", "ann@example.org");
    enter("Scan to Email");
    press("ok");
    press("ok");
    ASSERT_EQ(scan_choices.destination, scan_to_email);
    // Changes the entry at place 0 after it was chosen. START must notice this, since the scan
    // would otherwise go to an address that the user hasn't seen.
    ASSERT_EQ(addrbook_contact_set_field(0, addrbook_email, "bob@example.org"), 0);
    EXPECT_EQ(press("start"), "Set on Webpage\nEmail Add.");
    // Giving up the contact also sets the destination back to the PC.
    EXPECT_EQ(scan_choices.destination, scan_to_pc);

    board.run_for(notice_time);
    press("ok");
    // Makes sure that the contact is chosen again; without it, the wait below could succeed at
    // once and prove nothing.
    ASSERT_EQ(scan_choices.destination, scan_to_email);
    EXPECT_TRUE(wait_until([] { return scan_choices.destination == scan_to_pc; }, 10min));
}

TEST_F(AddressMenus, choose_a_group_and_show_its_members)
{
    add_contact("Ann", "ann@example.org");
    add_contact("Bob", "bob@example.org");
    add_contact("Cid", "cid@example.org");
    constexpr std::uint8_t ann = 0, cid = 2;  // their places in the address book
    // The members are added in reverse, yet the list below shows Ann first: it follows the address
    // book, not the order of adding.
    add_group("Outer", {cid, ann});
    add_group("Nobody", {});
    enter("Scan to Email");
    enter("Group Email");
    EXPECT_EQ(press("stop"), "Member list:\n01 Ann");
    // Up from the first member wraps to the last, which is the second of the two.
    EXPECT_EQ(press("up"), "Member list:\n02 Cid");
    EXPECT_EQ(press("ok"), "Mail Add.:\ncid@example.org");
    // The first press leaves the address, the second the list of members, and the display is back
    // at the group.
    press("back");
    press("back");
    EXPECT_EQ(press("ok"), "Group Email\n01 Outer       *");
    press("down");
    // A group without members can't be chosen. OK gives a notice, while the key Stop still opens
    // its empty list.
    EXPECT_EQ(press("ok"), "Member empty\nSet on Webpage");
    board.run_for(notice_time);
    EXPECT_EQ(press("stop"), "Member list:\nNo member info.!");
}

TEST_F(AddressMenus, show_a_server)
{
    Ftp_tAddress_Book_Contact_Content server{.inuse = 1};
    ftp_addrbook_write(server, ftp_addrbook_showname, "Files");
    // The port is kept as text, like the other fields, and is shown as it was written.
    ftp_addrbook_write(server, ftp_addrbook_port, "2121");
    ASSERT_EQ(ftp_addrbook_add(server), 0);
    enter("Scan to FTP");
    // A server has several fields, so the key opens a menu of them here and not a single address.
    EXPECT_EQ(press("stop"), "User FTP info.\n1.FTP name");
    enter("FTP port");
    EXPECT_EQ(look(), "FTP port\n2121");
}

// --- translations

class MenuTexts : public printer_test, public testing::WithParamInterface<panel_language> {
protected:
    // An item's number stands in front, and the mark of a choice behind it.
    void expect_fit(const panel_menu &menu)
    {
        unsigned number = 0;
        EXPECT_LE(panel_text_cells(panel_text_get(menu.title)), panel_cells);
        for (const panel_menu_item &item : menu.items) {
            std::string line = panel_text_get(item.text);
            // Counts all items, even those that this model hides, so the number is at least as
            // long as on the display.
            if (!menu.has_levels)
                line = std::to_string(++number) + "." + line;
            // The mark is counted only where choose() would call the setter: for an item with
            // neither a submenu nor an action.
            if (menu.set && !item.submenu && !item.run)
                line += '*';
            EXPECT_LE(panel_text_cells(line), panel_cells) << line;
            if (item.submenu)
                expect_fit(*item.submenu);
        }
    }
};

// These share a line with other things.
TEST_P(MenuTexts, leave_room_for_what_stands_beside_them)
{
    // Where the neighbour is named below, the cells left for the text and those of the neighbour
    // make 16: 9 and 7 for "999/999", 8 and 8 for the PIN, 12 and 4 for a blank and three digits.
    constexpr struct {
        panel_text text;
        unsigned cells;
    } places[] = {
        // in the copy homes, between the brightness and the paper
        {panel_text::automatic, 5},
        {panel_text::text_and_image, 6},
        {panel_text::image, 6},
        {panel_text::text, 6},
        {panel_text::id_card, 6},
        {panel_text::bill, 6},
        // before "999/999"
        {panel_text::copies, 9},
        // before eight digits
        {panel_text::wps_pin, 8},
        // before a blank and three digits
        {panel_text::unknown_error, 12},
    };
    Language(GetParam());
    for (auto [text, cells] : places)
        EXPECT_LE(panel_text_cells(panel_text_get(text)), cells) << panel_text_get(text);
}

TEST_P(MenuTexts, fit_on_the_display)
{
    Language(GetParam());
    // Goes through the whole enumeration, whose last value `count` is no text itself. This reaches
    // notices and titles that are in no menu.
    for (unsigned i = 0; i < static_cast<unsigned>(panel_text::count); ++i) {
        std::string text = panel_text_get(static_cast<panel_text>(i));
        EXPECT_LE(panel_text_cells(text), panel_cells) << text;
    }
    expect_fit(main_menu);
    expect_fit(single_scan_menu);
    for (copy_kind_t kind : {copy_kind_normal, copy_kind_id_card, copy_kind_bill}) {
        // copy_menu() depends on the kind, so each kind has to be chosen before its menu is
        // measured.
        copy_choices_reset(kind);
        expect_fit(copy_menu());
    }
}

// Both tests run once for each of the 14 languages, 28 runs in all. A new language has to be added
// here to be measured.
INSTANTIATE_TEST_SUITE_P(, MenuTexts,
                         testing::Values(language_chinese, language_english, language_french,
                                         language_german, language_italian, language_japanese,
                                         language_norwegian, language_portuguese, language_russian,
                                         language_spanish, language_swedish,
                                         language_traditional_chinese, language_turkish,
                                         language_arabic));
