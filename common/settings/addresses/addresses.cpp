#include "common/settings/addresses/addresses.h"

#include <cstddef>

#include "common/base/debug/logger.h"
#include "common/base/text/str.h"
#include "common/settings/addresses/address_book.h"
#include "common/settings/addresses/addresses_cmd.h"
#include "common/system/platform/product.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SCAN);
constexpr std::uint8_t contacts_in_first_word = 31;

using contact = tAddress_Book_Contact_Content;
using contact_group = tAddress_Book_Contact_Group_Content;
using ftp_address = Ftp_tAddress_Book_Contact_Content;

address_book<contact, FLASHSRV_PHONETBL_TOTAL_RECORDS> contacts;
address_book<contact_group, FLASHSRV_PHONETBL_TOTAL_GROUPS> groups;
address_book<tAddress_Book_Server_Content, FLASHSRV_PHONETBL_TOTAL_SERVERS> servers;
address_book<ftp_address, FLASHSRV_FTP_TOTAL_RECORDS> ftp_addresses;

// --- text fields, each with a byte that holds its length

struct text_field {
    std::size_t offset, width, length_offset;
};

#define TEXT_FIELD(record, field)                                                                  \
    {offsetof(record, field), sizeof(record::field), offsetof(record, field##_length)}

constexpr text_field contact_fields[] = {
    TEXT_FIELD(contact, name),
    TEXT_FIELD(contact, email),
    TEXT_FIELD(contact, phone),
};
constexpr text_field group_name = TEXT_FIELD(contact_group, groupname);
constexpr text_field ftp_fields[] = {
    TEXT_FIELD(ftp_address, showname),
    TEXT_FIELD(ftp_address, ftpserver1),
    {},  // has never been a field
    TEXT_FIELD(ftp_address, ftpportnumber),
    TEXT_FIELD(ftp_address, ftpname),
    TEXT_FIELD(ftp_address, ftppassword),
};

const text_field &field_at(std::span<const text_field> fields, std::size_t selector)
{
    DBG_ASSERT(selector < fields.size() && fields[selector].width > 0);
    return fields[selector];
}

template <typename Record>
std::string read_text(const Record &record, const text_field &field)
{
    auto bytes = reinterpret_cast<const char *>(&record);
    std::size_t length = static_cast<std::uint8_t>(bytes[field.length_offset]);
    std::string_view text{bytes + field.offset, std::min(field.width, length)};
    return std::string{text.substr(0, text.find('\0'))};
}

template <typename Record>
void write_text(Record &record, const text_field &field, std::string_view value)
{
    auto bytes = reinterpret_cast<char *>(&record);
    std::string_view kept = str_cut_utf8(value, field.width - 1);
    str_copy(bytes + field.offset, field.width, kept);
    bytes[field.length_offset] = static_cast<char>(kept.size());
}

// --- what all books can do

template <typename Book, typename Record>
int replace(Book &book, std::uint8_t index, const Record &record)
{
    return book.change(index, [&](Record &stored) { stored = record; });
}

struct book_texts {
    const char *book, *record;
};
constexpr book_texts address_texts{"Addressbook", "addr"};
constexpr book_texts group_texts{"GroupAddressbook", "groupaddr"};

template <typename Book, typename Record>
int add(Book &book, const Record &record, const book_texts &texts)
{
    const auto [slot, result] = book.add(record);
    if (slot < 0) {
        LOG_LINE(log_id, LOG_ERR, " !!! %s is FULL\n", texts.book);
        return ADDRBOOK_FULL;
    }
    LOG_LINE(log_id, LOG_DEBUG, "!!!!ok to add %s %d\n", texts.record, slot);
    return result;
}

// --- members of groups

struct member_bit {
    std::size_t word;
    std::uint32_t mask;
};

// The mask is 0 for what is no contact.
member_bit member_bit_of(std::uint8_t contact)
{
    if (contact >= FLASHSRV_PHONETBL_TOTAL_RECORDS)
        return {0, 0};
    if (contact < contacts_in_first_word)
        return {0, 1u << contact};
    return {1, 1u << (contact - contacts_in_first_word)};
}

}  // namespace

// --- contacts

std::span<const tAddress_Book_Contact_Content> addrbook_get_contact_table()
{
    return contacts.table();
}

std::string addrbook_contact_get_field(std::uint8_t index, addrbook_contact_field_t field)
{
    return read_text(contacts.get(index), field_at(contact_fields, field));
}

void addrbook_contact_write(contact &record, addrbook_contact_field_t field, std::string_view value)
{
    write_text(record, field_at(contact_fields, field), value);
}

int addrbook_contact_set_field(std::uint8_t index, addrbook_contact_field_t field,
                               std::string_view value)
{
    return contacts.change(index,
                           [=](contact &record) { addrbook_contact_write(record, field, value); });
}

int addrbook_contact_set(std::uint8_t index, const contact &record)
{
    return replace(contacts, index, record);
}

// The groups come first: if the power fails in between, nobody who takes the slot later gets the
// scans that were meant for this contact.
int addrbook_contact_delete(std::uint8_t index)
{
    bool is_stored = true;
    auto take_out = [=](contact_group &record) { addrbook_group_remove_member(record, index); };
    for (std::size_t group = 0; group < FLASHSRV_PHONETBL_TOTAL_GROUPS; ++group) {
        if (groups.change(group, take_out) != 0)
            is_stored = false;
    }
    if (contacts.change(index, [](contact &record) { record.inuse = 0; }) != 0)
        is_stored = false;
    return is_stored ? 0 : -1;
}

int addrbook_contact_add(const contact &record)
{
    return add(contacts, record, address_texts);
}

// --- groups of contacts

std::span<const tAddress_Book_Contact_Group_Content> addrbook_get_group_table()
{
    return groups.table();
}

int addrbook_group_set(std::uint8_t index, const contact_group &record)
{
    return replace(groups, index, record);
}

int addrbook_group_delete(std::uint8_t index)
{
    return groups.change(index, [](contact_group &record) {
        record.inuse = 0;
        addrbook_group_clear_members(record);
    });
}

int addrbook_group_add(const contact_group &record)
{
    return add(groups, record, group_texts);
}

void addrbook_group_write_name(contact_group &group, std::string_view name)
{
    write_text(group, group_name, name);
}

void addrbook_group_add_member(contact_group &group, std::uint8_t contact)
{
    member_bit bit = member_bit_of(contact);
    group.members[bit.word] |= bit.mask;
}

void addrbook_group_remove_member(contact_group &group, std::uint8_t contact)
{
    member_bit bit = member_bit_of(contact);
    group.members[bit.word] &= ~bit.mask;
}

bool addrbook_group_has_member(const contact_group &group, std::uint8_t contact)
{
    member_bit bit = member_bit_of(contact);
    return (group.members[bit.word] & bit.mask) != 0;
}

void addrbook_group_clear_members(contact_group &group)
{
    group.members[0] = group.members[1] = 0;
}

std::vector<std::uint8_t> addrbook_group_member_list(const contact_group &group)
{
    std::vector<std::uint8_t> members;
    for (std::uint8_t contact = 0; contact < FLASHSRV_PHONETBL_TOTAL_RECORDS; ++contact) {
        if (addrbook_group_has_member(group, contact))
            members.push_back(contact);
    }
    return members;
}

// --- FTP addresses

std::span<const Ftp_tAddress_Book_Contact_Content> ftp_addrbook_get_table()
{
    return ftp_addresses.table();
}

std::string ftp_addrbook_get_field(std::uint8_t index, ftp_addrbook_field_t field)
{
    return read_text(ftp_addresses.get(index), field_at(ftp_fields, field));
}

void ftp_addrbook_write(ftp_address &record, ftp_addrbook_field_t field, std::string_view value)
{
    write_text(record, field_at(ftp_fields, field), value);
}

int ftp_addrbook_set_field(std::uint8_t index, ftp_addrbook_field_t field, std::string_view value)
{
    return ftp_addresses.change(
        index, [=](ftp_address &record) { ftp_addrbook_write(record, field, value); });
}

int ftp_addrbook_set(std::uint8_t index, const ftp_address &record)
{
    return replace(ftp_addresses, index, record);
}

int ftp_addrbook_delete(std::uint8_t index)
{
    return ftp_addresses.change(index, [](ftp_address &record) { record.inuse = 0; });
}

int ftp_addrbook_add(const ftp_address &record)
{
    return add(ftp_addresses, record, address_texts);
}

std::string ftp_addrbook_host_part(std::string_view server)
{
    return std::string{server.substr(0, server.find('/'))};
}

std::string ftp_addrbook_folder_part(std::string_view server)
{
    std::size_t slash = server.find('/');
    bool has_folder = slash != server.npos && slash + 1 < server.size();
    return std::string{has_folder ? server.substr(slash) : product.scan_folder};
}

// --- servers

std::span<const tAddress_Book_Server_Content> addrbook_get_server_table()
{
    return servers.table();
}

int addrbook_server_set(std::uint8_t index, const tAddress_Book_Server_Content &record)
{
    return replace(servers, index, record);
}

void addresses_init()
{
    contacts.open("addrbookContactContent", 'A', 5);
    ftp_addresses.open("ftpaddrbookContactContent", 'Z', 4);
    groups.open("addrbookContactGroup", 'B', 5);
    servers.open("addrbookServerContent", 'C', 5);
    addrbook_cmd_register();
}
