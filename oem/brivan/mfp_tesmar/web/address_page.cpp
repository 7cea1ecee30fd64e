// address_page.cpp: forms for the address books of the scan destinations.
//
// A form with an `index` changes that record, or deletes it when the button "delete" was pressed.
// One without adds a record. The page's own forms also send the `version` of the record that they
// show, and are refused when somebody has changed or replaced it since then.
#include <algorithm>
#include <cstring>

#include "common/base/digest/crc32.h"
#include "common/base/text/str.h"
#include "common/network/email/email.h"
#include "common/network/web/markup.h"
#include "common/settings/addresses/addresses.h"
#include "common/settings/nvram/nvram.h"
#include "oem/brivan/mfp_tesmar/web/site_request.h"

namespace {

// --- what the page shows

template <std::size_t size>
std::string text_in(const char (&field)[size])
{
    return {field, strnlen(field, size)};
}

http_pairs variables_of(const tAddress_Book_Contact_Content &contact)
{
    return {{"name", text_in(contact.name)}, {"email", text_in(contact.email)}};
}

http_pairs variables_of(const Ftp_tAddress_Book_Contact_Content &server)
{
    return {{"name", text_in(server.showname)},
            {"server", text_in(server.ftpserver1)},
            {"port", text_in(server.ftpportnumber)},
            {"user", text_in(server.ftpname)}};
}

http_pairs variables_of(const tAddress_Book_Contact_Group_Content &group)
{
    std::string members;
    for (std::uint8_t index : addrbook_group_member_list(group))
        members.append(std::to_string(index)).push_back(' ');
    return {{"name", text_in(group.groupname)}, {"members", members}};
}

// Made only of what everybody may see: a digest of a password would help to guess it.
std::string version_of(const http_pairs &variables)
{
    std::string shown;
    for (const http_pair &variable : variables)
        shown.append(variable.value).push_back('\0');
    return std::to_string(crc32_msb(shown.data(), shown.size()));
}

template <typename Record>
page_list list_of(const char *name, std::span<const Record> table)
{
    page_list list{name, {}};
    for (std::size_t index = 0; index < table.size(); ++index) {
        if (!table[index].inuse)
            continue;
        http_pairs variables = variables_of(table[index]);
        std::string version = version_of(variables);
        variables.push_back({"index", std::to_string(index)});
        variables.push_back({"version", std::move(version)});
        list.rows.push_back({std::move(variables), {}});
    }
    return list;
}

// The index of the record that a row of list_of() shows.
std::size_t index_of(const page_row &row)
{
    return std::stoul(*http_find(row.variables, "index"));
}

// All contacts, with a mark at the members.
void mark_members(page_row &group, page_list contacts)
{
    const auto &record = addrbook_get_group_table()[index_of(group)];
    for (page_row &contact : contacts.rows) {
        if (addrbook_group_has_member(record, static_cast<std::uint8_t>(index_of(contact))))
            contact.variables.push_back({"is_member", "1"});
    }
    group.lists.push_back(std::move(contacts));
}

// --- what the forms say

struct form_text {
    const char *name;
    std::size_t longest;
    bool is_password = false;  // it may be empty, and keeps its blanks
};

// Reads a field of the form. Nothing when it isn't valid.
std::optional<std::string> read_text(const http_pairs &form, const form_text &wanted)
{
    const std::string *typed = http_find(form, wanted.name);
    if (!typed)
        return std::nullopt;
    std::string text{wanted.is_password ? *typed : http_trim(*typed)};
    bool is_valid = text.size() <= wanted.longest && markup_is_printable(text) &&
                    (wanted.is_password || !text.empty());
    return is_valid ? std::optional{text} : std::nullopt;
}

// Each fills a record in from the form, and returns what is wrong with that, or null.

const char *fill(tAddress_Book_Contact_Content &contact, const http_pairs &form)
{
    auto name = read_text(form, {"name", sizeof contact.name - 1});
    auto email = read_text(form, {"email", sizeof contact.email - 1});
    if (!name || !email || !email_is_address(*email) || email->find('@') == std::string::npos)
        return "A contact needs a name of up to 31 bytes, and an e-mail address of up to 63.";
    addrbook_contact_write(contact, addrbook_name, *name);
    addrbook_contact_write(contact, addrbook_email, *email);
    return nullptr;
}

bool is_port(const std::string &text)
{
    return str_to_number<std::uint16_t>(text).value_or(0) != 0;
}

const char *fill(Ftp_tAddress_Book_Contact_Content &server, const http_pairs &form)
{
    auto name = read_text(form, {"name", sizeof server.showname - 1});
    auto host = read_text(form, {"server", sizeof server.ftpserver1 - 1});
    auto port = read_text(form, {"port", sizeof server.ftpportnumber - 1});
    auto user = read_text(form, {"user", sizeof server.ftpname - 1});
    auto password = read_text(
        form, {.name = "password", .longest = sizeof server.ftppassword - 1, .is_password = true});
    if (!name || !host || !port || !is_port(*port) || !user || !password)
        return "An FTP server needs a name, an address, a port from 1 to 65535, and a user. The "
               "password has up to 30 bytes.";
    ftp_addrbook_write(server, ftp_addrbook_showname, *name);
    ftp_addrbook_write(server, ftp_addrbook_server, *host);
    ftp_addrbook_write(server, ftp_addrbook_port, *port);
    ftp_addrbook_write(server, ftp_addrbook_login, *user);
    if (!password->empty())  // the page doesn't show the old one
        ftp_addrbook_write(server, ftp_addrbook_password, *password);
    return nullptr;
}

// Members are named by their addresses, since two contacts may have the same name.
const char *fill(tAddress_Book_Contact_Group_Content &group, const http_pairs &form)
{
    auto name = read_text(form, {"name", sizeof group.groupname - 1});
    if (!name)
        return "A group needs a name of up to 32 bytes.";
    addrbook_group_write_name(group, *name);
    addrbook_group_clear_members(group);
    std::span contacts = addrbook_get_contact_table();
    for (const http_pair &pair : form) {
        if (pair.name != "member")
            continue;
        bool is_known = false;
        for (std::size_t index = 0; index < contacts.size(); ++index) {
            if (!contacts[index].inuse || text_in(contacts[index].email) != pair.value)
                continue;
            addrbook_group_add_member(group, static_cast<std::uint8_t>(index));
            is_known = true;
        }
        if (!is_known)
            return "A member isn't among the contacts any more. Please choose the members again.";
    }
    return nullptr;
}

// --- the books

template <typename Record>
struct address_forms {
    std::span<const Record> (*table)();
    int (*add)(const Record &);
    int (*set)(std::uint8_t index, const Record &);
    int (*remove)(std::uint8_t index);

    void save(const site_request &request) const
    {
        std::optional<http_pairs> form = site_read_form(request);
        if (!form)
            return;
        const std::string *index = http_find(*form, "index");
        if (const char *fault = index ? change_record(*index, *form) : add_record(*form))
            site_show_fault(request, {"", fault});
        else
            site_show_done(request, "saved");
    }

private:
    // These return what has gone wrong, or null.

    const char *add_record(const http_pairs &form) const
    {
        Record record{.inuse = 1};
        if (const char *fault = fill(record, form))
            return fault;
        return finish(add(record));
    }

    const char *change_record(const std::string &index, const http_pairs &form) const
    {
        auto slot = str_to_number<std::uint8_t>(index);
        if (!slot || *slot >= table().size() || !table()[*slot].inuse)
            return "There is no such entry any more.";
        Record record = table()[*slot];
        const std::string *version = http_find(form, "version");
        if (version && *version != version_of(variables_of(record)))
            return "Somebody has changed this entry meanwhile. Please look at it again.";

        if (http_find(form, "delete"))
            return finish(remove(*slot));
        if (const char *fault = fill(record, form))
            return fault;
        return finish(set(*slot, record));
    }

    static const char *finish(int result)
    {
        nvram_flush();  // whoever is told that it is saved may switch the printer off
        if (result == ADDRBOOK_FULL)
            return "The address book is full.";
        return result < 0 ? "The change could not be stored." : nullptr;
    }
};

}  // namespace

std::vector<page_list> site_address_lists()
{
    page_list contacts = list_of("contacts", addrbook_get_contact_table());
    page_list groups = list_of("groups", addrbook_get_group_table());
    for (page_row &group : groups.rows)
        mark_members(group, contacts);
    return {std::move(contacts), std::move(groups), list_of("servers", ftp_addrbook_get_table())};
}

void site_save_contact(const site_request &request)
{
    address_forms<tAddress_Book_Contact_Content>{addrbook_get_contact_table, addrbook_contact_add,
                                                 addrbook_contact_set, addrbook_contact_delete}
        .save(request);
}

void site_save_group(const site_request &request)
{
    address_forms<tAddress_Book_Contact_Group_Content>{addrbook_get_group_table, addrbook_group_add,
                                                       addrbook_group_set, addrbook_group_delete}
        .save(request);
}

void site_save_ftp_server(const site_request &request)
{
    address_forms<Ftp_tAddress_Book_Contact_Content>{ftp_addrbook_get_table, ftp_addrbook_add,
                                                     ftp_addrbook_set, ftp_addrbook_delete}
        .save(request);
}
