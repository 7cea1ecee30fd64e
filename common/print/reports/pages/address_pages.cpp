// address_pages.cpp: the lists of the address books. They show no port, user or password.
#include "common/print/reports/pages/list_layout.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/text.h"
#include "common/print/reports/writer/writer.h"
#include "common/settings/addresses/addresses.h"

namespace {

constexpr float head_size = ipage_9_point, entry_size = ipage_8_point, small_size = ipage_7_point;

// --- FTP addresses

constexpr ipage_column ftp_columns[] = {
    {.x = 483, .head = "NO."},
    {.x = 808, .head = "FTP Name"},
    {.x = 2080, .head = "FTP Address / File Path"},
};
constexpr ipage_list_layout ftp_list = {.title = "[  FTP Address List Page ]",
                                        .columns = ftp_columns,
                                        .head_size = head_size,
                                        .entry_size = small_size,
                                        .last_entry_y = 5922};

// --- e-mail contacts

// Logs whether the job head of a Chinese page was read from its file (see frame.h). The lists of
// contacts and of groups log the same line.
void log_chinese_head(const ipage_writer &writer, ipage_language language)
{
    if (language == ipage_chinese)
        ipage_log("Internal Page:mail group open chn file %s.\n", writer.failed ? "err" : "succ");
}

constexpr ipage_column email_columns[] = {
    {.x = 377, .head = "NO."},
    {.x = 702, .head = "Contact Name"},
    {.x = 2080, .head = "Email Address"},
};
constexpr ipage_list_layout email_list = {.title = "[  Email  Address  List  Page ]",
                                          .columns = email_columns,
                                          .head_size = head_size,
                                          .entry_size = entry_size,
                                          .last_entry_y = 5640};

// --- groups. Each member takes two lines, and the first stands beside the group's name.

constexpr ipage_column group_columns[] = {
    {.x = 377, .head = "NO."},
    {.x = 702, .head = "Group Name"},
    {.x = 2133, .head = "Contained Contact / Email Address", .entry_size = small_size},
};
constexpr ipage_list_layout group_list = {.title = "[  Group Mail Infomation Page ]",
                                          .columns = group_columns,
                                          .head_size = head_size,
                                          .entry_size = entry_size,
                                          .last_entry_y = 5781};

void add_group(ipage_list &list, int number, const tAddress_Book_Contact_Group_Content &group)
{
    std::string number_shown = std::to_string(number), name_shown = group.groupname;
    std::vector<std::uint8_t> members = addrbook_group_member_list(group);
    if (members.empty())
        list.add({number_shown, name_shown});
    for (std::uint8_t member : members) {
        list.add({number_shown, name_shown, addrbook_contact_get_field(member, addrbook_name)},
                 {"", "", addrbook_contact_get_field(member, addrbook_email)});
        number_shown.clear();
        name_shown.clear();
    }
}

// --- a sample of the contacts page

constexpr ipage_column contact_columns[] = {
    {.x = 377, .head = "Number"},         {.x = 947, .head = "User Name"},
    {.x = 1715, .head = "Email Address"}, {.x = 2817, .head = "Fax Number"},
    {.x = 3777, .head = "Group Name"},
};
constexpr ipage_list_layout contact_list = {.title = "[  Contacts List Page ]",
                                            .columns = contact_columns,
                                            .head_size = ipage_item_size,
                                            .entry_size = ipage_item_size,
                                            .last_entry_y = 1659};

}  // namespace

int ipage_ftp_list_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:ftp len:%d\n", FLASHSRV_FTP_TOTAL_RECORDS);
    ipage_list list{writer, language, ftp_list};
    int number = 0;
    for (const Ftp_tAddress_Book_Contact_Content &each : ftp_addrbook_get_table()) {
        if (!each.inuse)
            continue;
        std::string host = ftp_addrbook_host_part(each.ftpserver1);
        std::string folder = ftp_addrbook_folder_part(each.ftpserver1);
        ipage_log("Internal Page:ftp username:%s\n", each.showname);
        ipage_log("Internal Page:ftp address:%s\n", host.c_str());
        ipage_log("Internal Page:ftp dir:%s\n", folder.c_str());
        list.add({std::to_string(++number), each.showname, host}, {"", "", folder});
    }
    return list.finish();
}

int ipage_email_list_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:mail len:%d\n", FLASHSRV_PHONETBL_TOTAL_RECORDS);
    ipage_list list{writer, language, email_list};
    log_chinese_head(writer, language);
    int number = 0;
    for (const tAddress_Book_Contact_Content &each : addrbook_get_contact_table()) {
        if (each.inuse)
            list.add({std::to_string(++number), each.name, each.email});
    }
    return list.finish();
}

int content_mail_group_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:content_mail_group_page %s\n",
              language == ipage_chinese ? "chinese" : "english");
    ipage_log("Internal Page:group mail len:%d\n", FLASHSRV_PHONETBL_TOTAL_GROUPS);
    ipage_list list{writer, language, group_list};
    log_chinese_head(writer, language);
    int number = 0;
    for (const tAddress_Book_Contact_Group_Content &each : addrbook_get_group_table()) {
        if (each.inuse)
            add_group(list, ++number, each);
    }
    return list.finish();
}

int ipage_contacts_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_list list{writer, language, contact_list};
    for (const char *number : {"1", "2", "3", "4", "5"})
        list.add({number, "User", "user@example.com", "5550100", "Group001"});
    return list.finish();
}
