// address_menu.cpp: chooses the mailbox or the server that the next scan goes to, from the address
// books. Addresses are entered on the web pages.
#include <cstdio>
#include <vector>

#include "common/panel/display/panel_display.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"

namespace {

constexpr int entries_per_jump = 5;  // while a key is held
constexpr std::size_t longest_name = 12;

struct entry {
    std::string name;
    scandesttype_t kind;
    scan_destination address;
};

template <typename Record, std::size_t size>
void add_entries(std::vector<entry> &entries, std::span<const Record> book,
                 char (Record::*name)[size], scandesttype_t kind)
{
    for (const Record &record : book) {
        if (record.inuse && (record.*name)[0] != '\0')
            entries.push_back({record.*name, kind, record});
    }
}

// The last characters of a long one, in which similar names differ.
std::string_view shown_part(std::string_view name)
{
    std::size_t start = name.size();
    for (std::size_t characters = 0; start > 0 && characters < longest_name;) {
        const bool is_first_byte = (name[--start] & 0xC0) != 0x80;
        characters += is_first_byte;
    }
    return name.substr(start);
}

void draw(panel_text title, const entry &shown, int number)
{
    char line[64];
    const std::string_view name = shown_part(shown.name);
    std::snprintf(line, sizeof line, "%02d %.*s", number, static_cast<int>(name.size()),
                  name.data());
    const bool is_chosen =
        scan_choices.destination == shown.kind && scan_choices.name == shown.name;
    lcd_show_lines(panel_text_get(title), {std::string_view{line}, is_chosen});
}

uiapp_state_t choose(panel_text title, const std::vector<entry> &entries, uiapp_state_t state)
{
    const int count = static_cast<int>(entries.size());
    int place = 0;
    panel_screen screen{state, screen_is_menu};
    while (screen.next()) {
        switch (screen.key) {
        case KEY_DOWN:
            place = (place + 1) % count;
            break;
        case KEY_UP:
            place = (place + count - 1) % count;
            break;
        case KEY_DOWN_HOLD:
            place = place + entries_per_jump < count ? place + entries_per_jump : 0;
            break;
        case KEY_UP_HOLD:
            place = place >= entries_per_jump ? place - entries_per_jump : count - 1;
            break;
        case KEY_OK:
            scan_choices.destination = entries[place].kind;
            scan_choices.name = entries[place].name;
            scan_choices.address = entries[place].address;
            break;
        case KEY_START:
            start_pushscan(state);
            break;
        case KEY_RETURN:
            screen.leave(UI_STATE_STAY);
            break;
        case KEY_MENU:
            screen.leave(UI_STATE_MENU);
            break;
        default:
            break;
        }
        if (screen.draws())
            draw(title, entries[place], place + 1);
    }
    return screen.result();
}

}  // namespace

uiapp_state_t panel_choose_mailbox(uiapp_state_t state)
{
    std::vector<entry> entries;
    add_entries(entries, addrbook_get_contact_table(), &tAddress_Book_Contact_Content::name,
                scan_to_email);
    add_entries(entries, addrbook_get_group_table(),
                &tAddress_Book_Contact_Group_Content::groupname, scan_to_group);
    if (!entries.empty())
        return choose(panel_text::scan_to_email, entries, state);
    panel_inform(panel_text::set_on_web_page, panel_text::email_address);
    return UI_STATE_STAY;
}

uiapp_state_t panel_choose_server(uiapp_state_t state)
{
    std::vector<entry> entries;
    add_entries(entries, ftp_addrbook_get_table(), &Ftp_tAddress_Book_Contact_Content::showname,
                scan_to_ftp);
    if (!entries.empty())
        return choose(panel_text::scan_to_ftp, entries, state);
    panel_inform(panel_text::set_on_web_page, panel_text::ftp_address);
    return UI_STATE_STAY;
}
