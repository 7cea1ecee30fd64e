// addresses.h: the four address books of the scan destinations: e-mail contacts, groups of
// contacts, FTP addresses and servers.
//
// A book is an array of records, each stored in a variable block of its own. Any thread may call.
// The tables are read without a lock, so a reader may meet a record that is being changed. Nobody
// is told of changes: read again when it matters.
//
// An index comes from the caller's own loop or was checked by it: one outside the book halts.
// Changes and additions return 0, or -1 when they hold for this run only. Additions may also return
// ADDRBOOK_FULL.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr int ADDRBOOK_FULL = -16;

constexpr std::size_t FLASHSRV_PHONETBL_TOTAL_RECORDS = 60;
constexpr std::size_t FLASHSRV_PHONETBL_TOTAL_GROUPS = 10;
constexpr std::size_t FLASHSRV_PHONETBL_TOTAL_SERVERS = 33;
constexpr std::size_t FLASHSRV_FTP_TOTAL_RECORDS = 60;

// The records are stored as they are. Texts end with a NUL. A deleted record keeps its texts.
struct tAddress_Book_Contact_Content {
    char name[32];
    char email[64];
    char phone[52];
    std::uint8_t name_length, email_length, phone_length;
    std::uint8_t inuse;
    std::uint8_t reserved[7];
};
static_assert(sizeof(tAddress_Book_Contact_Content) == 159);

struct tAddress_Book_Contact_Group_Content {
    std::uint32_t members[2];  // a bit for each contact: 0 to 30, and 31 to 59
    char groupname[33];
    std::uint8_t groupname_length;
    std::uint8_t inuse;
    std::uint8_t reserved;
};
static_assert(sizeof(tAddress_Book_Contact_Group_Content) == 44);

struct Ftp_tAddress_Book_Contact_Content {
    char showname[33];
    char ftpserver1[96];  // the host, and from the first "/" on the folder
    char ftpportnumber[6];
    char ftpname[98];
    char ftppassword[31];
    std::uint8_t showname_length, ftpserver1_length, ftpportnumber_length, ftpname_length,
        ftppassword_length;
    std::uint8_t inuse;
    std::uint8_t reserved[7];
};
static_assert(sizeof(Ftp_tAddress_Book_Contact_Content) == 277);

// No module of this printer uses the servers, so the values of `type` and `srvaddr` have no meaning
// yet.
struct tAddress_Book_Server_Content {
    std::uint8_t type;
    std::uint8_t reserved[7];
    std::uint32_t srvaddr;
    char srvname[32];
    char port[64];
    char name[132];
    char shrname[32];
    char srvpath[96];
};
static_assert(sizeof(tAddress_Book_Server_Content) == 368);

// --- contacts

enum addrbook_contact_field_t : std::uint8_t { addrbook_name, addrbook_email, addrbook_phone };

std::span<const tAddress_Book_Contact_Content> addrbook_get_contact_table();
std::string addrbook_contact_get_field(std::uint8_t index, addrbook_contact_field_t field);
// What is too long for the field is cut.
int addrbook_contact_set_field(std::uint8_t index, addrbook_contact_field_t field,
                               std::string_view value);
// The same in a record that isn't in the book yet.
void addrbook_contact_write(tAddress_Book_Contact_Content &record, addrbook_contact_field_t field,
                            std::string_view value);
int addrbook_contact_set(std::uint8_t index, const tAddress_Book_Contact_Content &record);
// Takes the contact out of all groups too.
int addrbook_contact_delete(std::uint8_t index);
// Takes the first free slot. The record must say that it is in use.
int addrbook_contact_add(const tAddress_Book_Contact_Content &record);

// --- groups of contacts

std::span<const tAddress_Book_Contact_Group_Content> addrbook_get_group_table();
int addrbook_group_set(std::uint8_t index, const tAddress_Book_Contact_Group_Content &record);
int addrbook_group_delete(std::uint8_t index);
int addrbook_group_add(const tAddress_Book_Contact_Group_Content &record);

// For a record that the caller holds. Contacts that don't exist are never members.
void addrbook_group_write_name(tAddress_Book_Contact_Group_Content &group, std::string_view name);
void addrbook_group_add_member(tAddress_Book_Contact_Group_Content &group, std::uint8_t contact);
void addrbook_group_remove_member(tAddress_Book_Contact_Group_Content &group, std::uint8_t contact);
bool addrbook_group_has_member(const tAddress_Book_Contact_Group_Content &group,
                               std::uint8_t contact);
void addrbook_group_clear_members(tAddress_Book_Contact_Group_Content &group);
// The members' indexes in ascending order.
std::vector<std::uint8_t>
addrbook_group_member_list(const tAddress_Book_Contact_Group_Content &group);

// --- FTP addresses. The password must not be shown or logged.

enum ftp_addrbook_field_t : std::uint8_t {
    ftp_addrbook_showname = 0,
    ftp_addrbook_server = 1,
    ftp_addrbook_port = 3,
    ftp_addrbook_login = 4,
    ftp_addrbook_password = 5,
};

std::span<const Ftp_tAddress_Book_Contact_Content> ftp_addrbook_get_table();
std::string ftp_addrbook_get_field(std::uint8_t index, ftp_addrbook_field_t field);
int ftp_addrbook_set_field(std::uint8_t index, ftp_addrbook_field_t field, std::string_view value);
void ftp_addrbook_write(Ftp_tAddress_Book_Contact_Content &record, ftp_addrbook_field_t field,
                        std::string_view value);
int ftp_addrbook_set(std::uint8_t index, const Ftp_tAddress_Book_Contact_Content &record);
int ftp_addrbook_delete(std::uint8_t index);
int ftp_addrbook_add(const Ftp_tAddress_Book_Contact_Content &record);

// Split the text of a server field. The folder begins with "/"; without one it is a default.
std::string ftp_addrbook_host_part(std::string_view server);
std::string ftp_addrbook_folder_part(std::string_view server);

// --- servers

std::span<const tAddress_Book_Server_Content> addrbook_get_server_table();
int addrbook_server_set(std::uint8_t index, const tAddress_Book_Server_Content &record);

// --- start

// Loads the books and registers the command "addrbook". Until then they are empty, and changes
// aren't stored.
void addresses_init();
