/*
 * Checks contacts, groups and FTP servers, mostly across restarts. Each run() is one start of the
 * machine, in which start() sets up the tables, and what an earlier run() of the same test stored
 * must be there again. A run whose changes a later one reads ends with nvram_shutdown(). The shell
 * command is tested through its typed form, and the splitting of an FTP address without a board.
 */
#include "common/settings/addresses/addresses.h"

#include "common/base/debug/console.h"
#include "common/base/memory/memory.h"
#include "testing/command.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr std::uint8_t last_contact = FLASHSRV_PHONETBL_TOTAL_RECORDS - 1;
constexpr std::uint8_t last_server = FLASHSRV_PHONETBL_TOTAL_SERVERS - 1;

class Addresses : public power_test {};

void start()
{
    start_platform();
    addresses_init();
}

tAddress_Book_Contact_Content contact(std::string_view name)
{
    tAddress_Book_Contact_Content record{.inuse = 1};
    addrbook_contact_write(record, addrbook_name, name);
    return record;
}

TEST_F(Addresses, survive_a_restart_but_not_a_reset)
{
    run([](test_board &) {
        start();
        EXPECT_EQ(addrbook_contact_add(contact("Ann")), 0);
        // Slot 59 is written directly, without an add, so that the far end of the table is covered
        // as well as slot 0.
        EXPECT_EQ(addrbook_contact_set_field(last_contact, addrbook_email, "z@example.org"), 0);
        Ftp_tAddress_Book_Contact_Content server{.inuse = 1};
        ftp_addrbook_write(server, ftp_addrbook_password, "secret");
        EXPECT_EQ(ftp_addrbook_add(server), 0);
        EXPECT_EQ(addrbook_server_set(last_server, {.type = 7}), 0);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(addrbook_contact_get_field(0, addrbook_name), "Ann");
        EXPECT_EQ(addrbook_get_contact_table()[0].inuse, 1);
        EXPECT_EQ(addrbook_contact_get_field(last_contact, addrbook_email), "z@example.org");
        EXPECT_EQ(ftp_addrbook_get_field(0, ftp_addrbook_password), "secret");
        EXPECT_EQ(addrbook_get_server_table()[last_server].type, 7);
        // The reset has to show in the tables at once. The run after it looks at the last contact
        // and server, to see that the stored copies are gone too.
        nvram_reset_all_except_platform(NVRAM_RESET_5);
        EXPECT_EQ(addrbook_get_contact_table()[0].inuse, 0);
        EXPECT_EQ(ftp_addrbook_get_field(0, ftp_addrbook_password), "");
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(addrbook_contact_get_field(last_contact, addrbook_email), "");
        EXPECT_EQ(addrbook_get_server_table()[last_server].type, 0);
    });
}

TEST_F(Addresses, fill_the_first_free_slot_until_the_book_is_full)
{
    run([](test_board &) {
        start();
        for (std::size_t i = 0; i < FLASHSRV_PHONETBL_TOTAL_RECORDS; ++i)
            ASSERT_EQ(addrbook_contact_add(contact("old")), 0);
        // All 60 slots are taken, so the 61st contact gets ADDRBOOK_FULL, not the -1 of a failed
        // store.
        EXPECT_EQ(addrbook_contact_add(contact("new")), ADDRBOOK_FULL);
        addrbook_contact_delete(3);
        // Deleting frees the slot but leaves its texts, so the old name can be read until the next
        // add takes slot 3, now the first free one.
        EXPECT_EQ(addrbook_contact_get_field(3, addrbook_name), "old");
        EXPECT_EQ(addrbook_contact_add(contact("new")), 0);
        EXPECT_EQ(addrbook_contact_get_field(3, addrbook_name), "new");
    });
}

TEST_F(Addresses, say_when_they_could_not_be_stored_and_are_added_once)
{
    run([](test_board &) {
        start();
        std::vector<mem_owner<void>> all_memory;
        // Takes blocks of 16 MiB until there are no more, then of half that size, and so on down
        // to 32 bytes, so that the small gaps are used up too. The owners in all_memory give
        // everything back on clear().
        for (std::uint32_t size = 1 << 24; size >= 32; size /= 2) {
            while (void *block = mem_malloc(size))
                all_memory.emplace_back(block);
        }
        // Here -1 means that the contact is in the table but could not be stored. Adding the same
        // contact again must store the one in slot 0 and not take a second slot, which the next
        // run checks in slot 1.
        EXPECT_EQ(addrbook_contact_add(contact("Ann")), -1);
        EXPECT_EQ(addrbook_contact_get_field(0, addrbook_name), "Ann");
        all_memory.clear();
        EXPECT_EQ(addrbook_contact_add(contact("Ann")), 0);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(addrbook_contact_get_field(0, addrbook_name), "Ann");
        EXPECT_EQ(addrbook_get_contact_table()[1].inuse, 0);
    });
}

TEST_F(Addresses, cut_texts_to_their_fields)
{
    run([](test_board &) {
        start();
        addrbook_contact_set_field(0, addrbook_name, std::string(40, 'n'));
        EXPECT_EQ(addrbook_contact_get_field(0, addrbook_name), std::string(31, 'n'));
        EXPECT_EQ(addrbook_get_contact_table()[0].name_length, 31);

        constexpr struct {
            ftp_addrbook_field_t field;
            std::size_t longest;  // without the NUL
        } fields[] = {{ftp_addrbook_showname, 32},
                      {ftp_addrbook_server, 95},
                      {ftp_addrbook_port, 5},
                      {ftp_addrbook_login, 97},
                      {ftp_addrbook_password, 30}};
        // Each field gets a letter of its own, and all are written before the first is read, so a
        // text that ran over into another field would show there.
        for (auto [field, longest] : fields)
            ftp_addrbook_set_field(1, field, std::string(200, static_cast<char>('a' + field)));
        for (auto [field, longest] : fields)
            EXPECT_EQ(ftp_addrbook_get_field(1, field),
                      std::string(longest, static_cast<char>('a' + field)));
    });
}

TEST_F(Addresses, take_a_deleted_contact_out_of_its_groups)
{
    run([](test_board &) {
        start();
        tAddress_Book_Contact_Group_Content group{.inuse = 1};
        addrbook_group_write_name(group, "Office");
        for (std::uint8_t member : {59, 30, 31, 60, 255})  // the last two are no contacts
            addrbook_group_add_member(group, member);
        // A word of members holds 31 contacts: contact n is bit n % 31 of word n / 31. So 30 is
        // the last one of word 0, 31 the first of word 1, and 59 gives bit 59 - 31 = 28.
        EXPECT_EQ(group.members[0], 1u << 30);       // contact 30
        EXPECT_EQ(group.members[1], 1u | 1u << 28);  // contacts 31 and 59
        EXPECT_FALSE(addrbook_group_has_member(group, 60));
        EXPECT_EQ(addrbook_group_add(group), 0);
        addrbook_contact_delete(31);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        // Contact 31 was deleted after the group was added, so its bit must be gone from the
        // stored group as well. The list is in rising order, though 59 was added first.
        EXPECT_THAT(addrbook_group_member_list(addrbook_get_group_table()[0]), ElementsAre(30, 59));
        addrbook_group_delete(0);
        EXPECT_THAT(addrbook_group_member_list(addrbook_get_group_table()[0]), ElementsAre());
        EXPECT_STREQ(addrbook_get_group_table()[0].groupname, "Office");
    });
}

TEST_F(Addresses, are_shown_and_changed_by_a_command)
{
    run([](test_board &board) {
        dbg_uart_output_enable();
        dbg_init();
        start();
        run_command("addrbook set 59 email a@example.org");
        EXPECT_EQ(addrbook_contact_get_field(last_contact, addrbook_email), "a@example.org");
        EXPECT_THAT(run_command("addrbook set 59 mail b@example.org"), HasSubstr("<index>"));
        // 60 is one past the last contact, 315 would be 59 in 8 bits, and "Ann" is no number. The
        // new address differs from the one set before, so the check after the loop would notice a
        // write to contact 59.
        for (const char *no_index : {"60", "315", "Ann"})
            EXPECT_THAT(
                run_command(("addrbook set " + std::string{no_index} + " email b@x.org").c_str()),
                HasSubstr("<index>"))
                << no_index;
        EXPECT_EQ(addrbook_contact_get_field(last_contact, addrbook_email), "a@example.org");
        run_command("addrbook get 59");
        run_command("addrbook get 60");
        // Usage errors come back from run_command(), but contacts are printed to the console. The
        // pause of 10 ticks lets that output arrive before it is taken.
        tx_thread_sleep(10);
        std::string console = board.take_console();
        EXPECT_THAT(console, HasSubstr("Email : a@example.org"));
        EXPECT_THAT(console, HasSubstr("Out of index : 60"));
    });
}

TEST(FtpAddress, has_a_host_and_a_folder)
{
    constexpr struct {
        const char *server, *host, *folder;
    } cases[] = {
        {"192.168.0.9/scan/in", "192.168.0.9", "/scan/in"},
        {"192.168.0.9/", "192.168.0.9", "/Brivan_image/"},
        {"192.168.0.9", "192.168.0.9", "/Brivan_image/"},
        {"", "", "/Brivan_image/"},
    };
    // The host ends at the first slash, and the folder begins with it. Without a slash, or with
    // nothing behind it, the default folder is used, even for an empty server.
    for (auto [server, host, folder] : cases) {
        EXPECT_EQ(ftp_addrbook_host_part(server), host);
        EXPECT_EQ(ftp_addrbook_folder_part(server), folder);
    }
}

}  // namespace
