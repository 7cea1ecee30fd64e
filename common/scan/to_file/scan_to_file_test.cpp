/*
 * Whole jobs run here from the request to the stored file, with a faked scan and a small FTP
 * server on the local address. The fixture's thread serves that server and keeps what it receives,
 * while an observer records each status the job publishes. A test starts a job, waits for a
 * status, and then compares the stored files and the recorded statuses with what it expects. Most
 * tests end by checking that the job has left neither files nor a busy scanner.
 */
#include "common/scan/to_file/scan_to_file.h"

#include <map>

#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/scan/manager/scantofile_obs.h"
#include "common/scan/support/scan_config.h"
#include "common/settings/nvram/nvram.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/loopback.h"
#include "testing/printer_fixture.h"

using namespace testing;

namespace {

// The server's PASV reply spells out data_port as two bytes, so the two must change together.
constexpr std::uint16_t control_port = 2121, data_port = 50000;

class ScanToFile : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
        // The observer is attached only after the status is idle, so that what it records belongs
        // to the test's own jobs.
        ASSERT_TRUE(wait_until([] { return scantofile_obs_get_status() == SCANTOFILE_IDLE; }));
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
        listening_ = test_socket::listen(control_port);
        data_listening_ = test_socket::listen(data_port);
        // Connections are served one after another. The thread ends when accept() returns a socket
        // that isn't open.
        start_test_thread([this] {
            for (test_socket control; (control = listening_.accept()).is_open();)
                serve(std::move(control));
        });
        observer_.update = [](Observer_t *, Subject_t *) {
            events.push_back(scantofile_obs_get_status());
        };
        observer_.subject_observer_oid_key = SCANTOFILE_OBSERVER_ID;
        scantofile_obs_attach(&observer_);
    }

    // Builds a destination without using the address book. The folder after the address comes back
    // as the start of the stored name, "scans/".
    static scan_destination server(std::uint16_t port = control_port, const char *login = "ann")
    {
        Ftp_tAddress_Book_Contact_Content record{};
        ftp_addrbook_write(record, ftp_addrbook_server, "127.0.0.1/scans");
        ftp_addrbook_write(record, ftp_addrbook_port, std::to_string(port).c_str());
        ftp_addrbook_write(record, ftp_addrbook_login, login);
        ftp_addrbook_write(record, ftp_addrbook_password, "secret");
        return record;
    }

    // Looks at the newest status only. One that is quickly followed by another can be missed, so
    // wait for those at which a job stops or asks.
    [[nodiscard]] testing::AssertionResult wait_for(scantofile_status status)
    {
        return wait_until([=] { return !events.empty() && events.back() == status; });
    }

    // The scanner is free, and nothing is left of the job.
    void expect_end()
    {
        EXPECT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; }));
        EXPECT_TRUE(wait_for_scanner());

        // Counted once, without waiting, so it has to come after the two waits above.
        EXPECT_EQ(files_in_tmp(), 0);
    }

    static int files_in_tmp()
    {
        int count = 0;
        ufs_node_t *directory = ufs_opendir(nullptr, "/tmp");
        while (ufs_readdir(nullptr, directory))
            ++count;
        ufs_closedir(nullptr, directory);
        return count;
    }

    // Static because the observer's callback captures nothing and so can't reach the fixture.
    static inline std::vector<scantofile_status> events;
    std::map<std::string, std::string> stored;  // by name
    // A reply that begins with 1 lets the data follow. Any other makes the server refuse the file.
    std::string reply_to_store = "150 Go on\r\n";
    std::string logins;

private:
    void serve(test_socket control)
    {
        control.write("220 Ready\r\n");
        for (std::string line; !(line = control.read_through("\r\n")).empty();) {
            // Skips a command of four letters and its space: "USER ann" leaves "ann" and the line
            // end. The minimum keeps substr() from throwing on a shorter line.
            const std::string argument = line.substr(std::min<std::size_t>(line.size(), 5));
            if (line.starts_with("USER")) {
                logins += argument;
                // 230 means logged in already, so no password has to be asked for.
                control.write("230 In\r\n");
            } else if (line.starts_with("PASV")) {
                control.write("227 (127,0,0,1,195,80)\r\n");  // 195 * 256 + 80 is data_port
            } else if (line.starts_with("STOR")) {
                // The last two characters are the line end, which isn't part of the name.
                store(control, argument.substr(0, argument.size() - 2));
            } else {
                control.write(line.starts_with("MKD") ? "257 Made\r\n" : "200 Yes\r\n");
            }
        }
    }

    void store(test_socket &control, const std::string &name)
    {
        control.write(reply_to_store);
        // Accepted even when the file is refused. Otherwise the connection would stay in the
        // queue, and the next file would be read from it.
        test_socket data = data_listening_.accept();
        if (!reply_to_store.starts_with("1"))
            return;
        // Reads until the client closes the connection. The file is kept before 226 goes out, so a
        // test that sees the job complete finds it here.
        stored[name] = data.read_to_end();
        control.write("226 Stored\r\n");
    }

    test_socket listening_, data_listening_;
    Observer_t observer_;
};

TEST_F(ScanToFile, brings_a_picture_to_the_server_in_each_format)
{
    // Each printer's numbers begin at a multiple of 100,000.
    struct {
        scan_file_type type;
        const char *end_of_name, *beginning;
    } cases[] = {
        {scan_file_type::tiff, "00001_n1.tiff", "II*"},
        {scan_file_type::pdf, "00002_n1.pdf", "%PDF-1.3"},
        {scan_file_type::jpeg, "00003_n1.jpg", "\xFF\xD8"},
    };
    // The order matters: the file numbers count up from 1 over the three jobs, and the JPEG comes
    // last because its picture is decoded after the loop.
    for (const auto &[type, end_of_name, beginning] : cases) {
        nvram_reset_all_except_platform(NVRAM_RESET_4);  // the numbers go on
        events.clear();
        stored.clear();
        ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75, .FileFormat = type}, server()), 0);
        ASSERT_TRUE(wait_for(SCANTOFILE_JOB_COMPLETE));
        EXPECT_THAT(events, ElementsAre(SCANTOFILE_SENDING, SCANTOFILE_SEND_COMPLETE,
                                        SCANTOFILE_JOB_COMPLETE));
        ASSERT_EQ(stored.size(), 1u);
        EXPECT_THAT(stored.begin()->first, StartsWith("scans/image_t"));
        EXPECT_THAT(stored.begin()->first, EndsWith(end_of_name));
        EXPECT_THAT(stored.begin()->second, StartsWith(beginning));
        expect_end();
    }
    const picture page = picture::of_jpeg(stored.begin()->second);
    EXPECT_EQ(page.planes, 3);
    // A4 is 8.27 inches wide, which makes 620 pixels at 75 dpi. The next multiple of 32 is 640.
    EXPECT_NEAR(page.width, 640, 4) << "A4 at 75 dpi, which the made-up page pads to 32 pixels";
    EXPECT_NEAR(page.height, 11.7 * 75, 4);
}

TEST_F(ScanToFile, puts_pages_into_one_document_until_the_user_has_no_more)
{
    ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75, .mergescan = true}, server()), 0);
    // The first page is scanned before the first question. Two more follow for the two
    // e_SCAN_NEXT, which makes the three pages counted below.
    for (scan_merge_input answer : {e_SCAN_NEXT, e_SCAN_NEXT, e_SCAN_FINISH}) {
        ASSERT_TRUE(wait_for(SCANTOFILE_USER_INPUT));
        // Cleared before the answer is given, so that the next wait can't be met by the old
        // question, nor the new one be lost.
        events.clear();
        scan_to_file_merge_input(answer);
    }
    ASSERT_TRUE(wait_for(SCANTOFILE_JOB_COMPLETE));
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_THAT(stored.begin()->second, HasSubstr("/Count 3"));
    expect_end();
}

TEST_F(ScanToFile, refuses_a_second_job_without_touching_the_first)
{
    EXPECT_EQ(scan_to_file_email_or_ftp({.dpi = 1200}, server()), -1);
    EXPECT_EQ(scan_to_file_email_or_ftp({}, server(control_port + 1)), -1) << "nobody listens";
    // An empty record is a group without members.
    EXPECT_EQ(scan_to_file_email_or_ftp({}, tAddress_Book_Contact_Group_Content{}), -1);

    ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75}, server()), 0);
    EXPECT_EQ(scan_to_file_email_or_ftp({.dpi = 75}, server(control_port, "bob")), -1);
    ASSERT_TRUE(wait_for(SCANTOFILE_JOB_COMPLETE));
    // A single login shows that neither bob's job nor the one with 1200 dpi got as far as the
    // server.
    EXPECT_EQ(logins, "ann\r\n");
}

TEST_F(ScanToFile, reports_a_failure_and_leaves_nothing)
{
    reply_to_store = "553 No\r\n";
    ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75}, server()), 0);
    ASSERT_TRUE(wait_for(SCANTOFILE_SEND_ERROR));
    expect_end();

    reply_to_store = "150 Go on\r\n";
    const int filler = gloss_creat("/tmp/filler");
    ASSERT_EQ(gloss_ftruncate(filler, 64 * MiB - 4096), 0) << "leaves 4 KiB of the volume";
    ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75}, server()), 0);
    ASSERT_TRUE(wait_for(SCANTOFILE_MEMORY_LOW));
    // The filler has to go first, because expect_end() wants /tmp to be empty.
    gloss_close(filler);
    gloss_unlink("/tmp/filler");
    expect_end();
    EXPECT_TRUE(stored.empty());

    // After both kinds of failure a further job still goes through.
    ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75}, server()), 0);
    ASSERT_TRUE(wait_for(SCANTOFILE_JOB_COMPLETE));
    EXPECT_EQ(stored.size(), 1u);
}

TEST_F(ScanToFile, can_be_cancelled_at_any_time)
{
    std::uint32_t free_before = 0;
    // The delays let the cancel fall into different stages of the job. With mergescan it can't
    // complete by itself, since it waits for an answer after the page.
    for (int delay_ms : {0, 1, 10, 100, 300, 1000, 2000, 3000, 5000}) {
        ASSERT_EQ(scan_to_file_email_or_ftp({.dpi = 75, .mergescan = true}, server()), 0)
            << delay_ms;
        board.run_for(std::chrono::milliseconds{delay_ms});
        scan_to_file_merge_input(e_SCAN_CANCEL);
        expect_end();
        board.run_for(5s);
        // The first round sets the mark, so what is allocated once and kept doesn't count. A loss
        // in each later round would add up against it.
        if (free_before == 0)
            free_before = mem_get_free_size();
        EXPECT_NEAR(mem_get_free_size(), free_before, 100'000) << delay_ms;
    }
    EXPECT_TRUE(stored.empty());
}

}  // namespace
