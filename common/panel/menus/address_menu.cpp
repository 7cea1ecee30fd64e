// address_menu.cpp: chooses from the address books where the next scan goes, and shows what they
// hold. Addresses are entered on the web pages.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <iterator>
#include <vector>

#include "common/base/text/str.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"

namespace {

using contact = tAddress_Book_Contact_Content;
using group = tAddress_Book_Contact_Group_Content;
using server = Ftp_tAddress_Book_Contact_Content;

constexpr int entries_per_jump = 5;  // while a key is held
constexpr unsigned name_cells = 12;  // beside the number and the mark

// --- lists

struct name_list {
    panel_text title;
    std::vector<std::string> names;  // at least one
    std::function<bool(int place)> is_marked;
    // What OK and STOP do with an entry. They return the next state.
    std::function<uiapp_state_t(int place)> take, show;
};

std::string_view end_of(std::string_view name)
{
    while (panel_text_cells(name) > name_cells)
        str_take_utf8(name);
    return name;
}

// As the display cuts it, which has a cell more where no mark follows.
std::string_view start_of(std::string_view name)
{
    while (panel_text_cells(name) > name_cells + 1)
        name = str_cut_utf8(name, name.size() - 1);
    return name;
}

std::string_view without_first_word(std::string_view words)
{
    const std::size_t blank = words.find(' ');
    return blank == std::string_view::npos ? "" : words.substr(blank + 1);
}

// What a line shows of a name. Of a long one that is the end, in which similar names mostly differ.
// Where other names have the same end, the line begins with the word that tells this one from most
// of them, and the display cuts the rest.
std::string_view shown_part(const name_list &list, std::string_view name)
{
    auto count = [](const auto &names, std::string_view part) {
        return std::ranges::count_if(names, [part](std::string_view other) {
            return other.find(part) != std::string_view::npos;
        });
    };
    std::vector<std::string_view> similar;  // the names whose ends others have, too
    std::ranges::copy_if(list.names, std::back_inserter(similar), [&](std::string_view other) {
        return count(list.names, end_of(other)) > 1;
    });
    std::string_view shown = end_of(name);
    auto fewest = count(similar, shown);
    for (std::string_view words = name; panel_text_cells(words) > name_cells;
         words = without_first_word(words)) {
        // "Maria Smith" is also part of "Anna Maria Smith", but begins differently.
        const std::string_view part = start_of(words);
        const auto sharing =
            words == name ? std::ranges::count(similar, part, start_of) : count(similar, part);
        if (sharing < fewest) {
            fewest = sharing;
            shown = words;
        }
    }
    return shown;
}

void draw(const name_list &list, int place)
{
    char line[64];
    const std::string_view name = shown_part(list, list.names[place]);
    std::snprintf(line, sizeof line, "%02d %.*s", place + 1, static_cast<int>(name.size()),
                  name.data());
    lcd_show_lines(panel_text_get(list.title),
                   {std::string_view{line}, list.is_marked && list.is_marked(place)});
}

int place_after(panel_key key, int place, int count)
{
    switch (key) {
    case KEY_DOWN:
        return (place + 1) % count;
    case KEY_UP:
        return (place + count - 1) % count;
    case KEY_DOWN_HOLD:
        return place + entries_per_jump < count ? place + entries_per_jump : 0;
    case KEY_UP_HOLD:
        return place >= entries_per_jump ? place - entries_per_jump : count - 1;
    default:
        return place;
    }
}

uiapp_state_t run_list(const name_list &list, uiapp_state_t state)
{
    int place = 0;
    panel_screen screen{state, screen_is_menu};
    while (screen.next()) {
        place = place_after(screen.key, place, static_cast<int>(list.names.size()));
        uiapp_state_t next = UI_STATE_STAY;
        if (screen.key == KEY_OK && list.take)
            next = list.take(place);
        else if (screen.key == KEY_STOP && list.show)
            next = list.show(place);
        else if (screen.key == KEY_START)
            panel_menu_start();
        else if (screen.key == KEY_RETURN)
            screen.leave(UI_STATE_STAY);
        else if (screen.key == KEY_MENU)
            screen.leave(UI_STATE_MENU);
        if (next != UI_STATE_STAY)
            screen.leave(next);
        if (screen.draws())
            draw(list, place);
    }
    return screen.result();
}

// --- what an entry holds

uiapp_state_t show_text(panel_text title, const char *text, uiapp_state_t state)
{
    return panel_page_run([=] { lcd_show_lines(panel_text_get(title), text); }, state);
}

uiapp_state_t show_contact(const contact &shown, uiapp_state_t state)
{
    return show_text(panel_text::mail_address, shown.email, state);
}

uiapp_state_t show_group(const group &shown, uiapp_state_t state)
{
    std::vector<contact> members;
    name_list list{.title = panel_text::member_list};
    for (std::uint8_t index : addrbook_group_member_list(shown)) {
        members.push_back(addrbook_get_contact_table()[index]);
        list.names.emplace_back(members.back().name);
    }
    if (members.empty())
        return show_text(list.title, panel_text_get(panel_text::no_member_information), state);
    list.take = [&](int place) { return show_contact(members[place], state); };
    return run_list(list, state);
}

server shown_server;  // by the menu below

template <panel_text title, auto field>
uiapp_state_t show_server_field(uiapp_state_t state)
{
    return show_text(title, shown_server.*field, state);
}

constexpr panel_menu_item server_fields[] = {
    {.text = panel_text::ftp_name,
     .run = show_server_field<panel_text::ftp_name, &server::showname>},
    {.text = panel_text::ftp_address,
     .run = show_server_field<panel_text::ftp_address, &server::ftpserver1>},
    {.text = panel_text::ftp_port,
     .run = show_server_field<panel_text::ftp_port, &server::ftpportnumber>},
};
constexpr panel_menu server_menu = {.title = panel_text::ftp_information, .items = server_fields};

uiapp_state_t show_server(const server &shown, uiapp_state_t state)
{
    shown_server = shown;
    return panel_menu_run(server_menu, state);
}

// --- the address books

template <typename Record>
struct address_book {
    scandesttype_t kind;
    panel_text title;
    panel_text wanted;  // what to enter on the web page when the book is empty
    std::span<const Record> (*get)();
    const char *(*name_of)(const Record &record);
    uiapp_state_t (*show)(const Record &record, uiapp_state_t state);
};

constexpr address_book<contact> contacts = {
    .kind = scan_to_email,
    .title = panel_text::email_address,
    .wanted = panel_text::email_address,
    .get = addrbook_get_contact_table,
    .name_of = [](const contact &record) { return record.name; },
    .show = show_contact,
};
constexpr address_book<group> groups = {
    .kind = scan_to_group,
    .title = panel_text::group_email,
    .wanted = panel_text::group_address,
    .get = addrbook_get_group_table,
    .name_of = [](const group &record) { return record.groupname; },
    .show = show_group,
};
constexpr address_book<server> servers = {
    .kind = scan_to_ftp,
    .title = panel_text::scan_to_ftp,
    .wanted = panel_text::ftp_address,
    .get = ftp_addrbook_get_table,
    .name_of = [](const server &record) { return record.showname; },
    .show = show_server,
};

template <typename Record>
uiapp_state_t choose_from(const address_book<Record> &book, uiapp_state_t state)
{
    std::vector<Record> records;  // the book may change meanwhile
    name_list list{.title = book.title};
    for (const Record &record : book.get()) {
        if (!record.inuse || !*book.name_of(record))
            continue;
        records.push_back(record);
        list.names.emplace_back(book.name_of(record));
    }
    if (records.empty()) {
        panel_inform(panel_text::set_on_web_page, book.wanted);
        return UI_STATE_STAY;
    }
    list.is_marked = [&](int place) {
        const auto *chosen = std::get_if<Record>(&scan_choices.address);
        return scan_choices.destination == book.kind && chosen &&
               std::memcmp(chosen, &records[place], sizeof(Record)) == 0;
    };
    list.take = [&](int place) {
        scan_choices.destination = book.kind;
        scan_choices.address = records[place];
        scan_warn_of_empty_group();
        return UI_STATE_STAY;
    };
    list.show = [&](int place) { return book.show(records[place], state); };
    return run_list(list, state);
}

constexpr panel_menu_item mailbox_kinds[] = {
    {.text = panel_text::email_address,
     .run = [](uiapp_state_t state) { return choose_from(contacts, state); }},
    {.text = panel_text::group_email,
     .run = [](uiapp_state_t state) { return choose_from(groups, state); }},
};

}  // namespace

constexpr panel_menu mailbox_menu = {.title = panel_text::scan_to_email, .items = mailbox_kinds};

uiapp_state_t panel_choose_server(uiapp_state_t state)
{
    return choose_from(servers, state);
}
