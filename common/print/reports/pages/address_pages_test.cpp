#include "common/print/reports/pages/list_layout.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/report_fixture.h"
#include "common/settings/addresses/addresses.h"

namespace {

constexpr int first_y = ipage_first_entry_y, second_line_y = first_y + ipage_second_line_offset;

}  // namespace

class AddressPages : public report_test {
protected:
    void SetUp() override
    {
        report_test::SetUp();
        addresses_init();
    }
};

TEST_F(AddressPages, list_22_ftp_servers_on_a_page_and_no_login)
{
    for (int i = 0; i < 23; ++i) {
        Ftp_tAddress_Book_Contact_Content server{.inuse = 1};
        ftp_addrbook_write(server, ftp_addrbook_showname, "Archive");
        ftp_addrbook_write(server, ftp_addrbook_server, i == 0 ? "10.0.0.5/scans" : "10.0.0.6");
        ftp_addrbook_write(server, ftp_addrbook_login, "ann");
        ftp_addrbook_write(server, ftp_addrbook_password, "secret");
        ftp_addrbook_add(server);
    }
    std::vector<page_texts> pages = build(ipage_ftp_list_page);
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].row(first_y), "1|Archive|10.0.0.5");
    EXPECT_EQ(pages[0].row(second_line_y), "/scans");
    EXPECT_EQ(pages[0].row(second_line_y + ipage_row_pitch + ipage_second_line_offset),
              "/Brivan_image/")
        << "the product's folder, as the address has none";
    EXPECT_EQ(pages[1].row(first_y), "23|Archive|10.0.0.6");
    for (const page_texts &page : pages) {
        for (const text_run &run : page)
            EXPECT_TRUE(run.text != "ann" && run.text != "secret") << run.text;
    }
}

TEST_F(AddressPages, list_contacts_and_the_members_of_groups)
{
    tAddress_Book_Contact_Group_Content all{.inuse = 1}, empty{.inuse = 1};
    addrbook_group_write_name(all, "All");
    addrbook_group_write_name(empty, "Nobody");
    for (std::uint8_t i = 0; i < 40; ++i) {
        tAddress_Book_Contact_Content contact{.inuse = 1};
        addrbook_contact_write(contact, addrbook_name, "Jörg" + std::to_string(i));
        addrbook_contact_write(contact, addrbook_email, "j@example.org");
        addrbook_contact_add(contact);
        addrbook_group_add_member(all, i);
    }
    addrbook_group_add(all);
    addrbook_group_add(empty);

    // A page takes 33 contacts, or 22 members of groups, which have two lines each.
    std::vector<page_texts> contacts = build(ipage_email_list_page);
    ASSERT_EQ(contacts.size(), 2u);
    EXPECT_EQ(contacts[0].row(first_y), "1|Jörg0|j@example.org");
    EXPECT_EQ(contacts[1].row(first_y), "34|Jörg33|j@example.org");

    std::vector<page_texts> groups = build(content_mail_group_page);
    ASSERT_EQ(groups.size(), 2u);
    EXPECT_EQ(groups[0].row(first_y), "1|All|Jörg0");
    EXPECT_EQ(groups[0].row(second_line_y), "j@example.org");
    EXPECT_EQ(groups[1].row(first_y), "Jörg22") << "without the group's name";
    EXPECT_EQ(groups[1].row(groups[1].last_y()), "2|Nobody");
}
