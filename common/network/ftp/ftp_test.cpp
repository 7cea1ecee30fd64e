/*
 * Uploads a file with ftp_put_file() to a small FTP server on a thread of its own, over the
 * loopback network. The server takes its answers from `replies` and records the commands in
 * `dialogue` and the file in `stored`. A test changes some answers before it calls put(), because
 * the server's thread looks them up during the upload, and then checks the result and what was
 * recorded.
 */
#include "common/network/ftp/ftp.h"

#include <map>
#include <random>

#include "common/files/ufs/files_fixture.h"
#include "testing/loopback.h"

using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

// The PASV reply below has to name data_port: 195 * 256 + 80 = 50000.
constexpr std::uint16_t control_port = 21, data_port = 50000;

// A server. It answers each command as the test says; no answer means silence.
class Ftp : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        start_loopback();
        write("/tmp/page", content);
        listening_ = test_socket::listen(control_port);
        data_listening_ = test_socket::listen(data_port);
        // Limits accept() to a second, so that the server's thread gets back to its control
        // connection when no data connection comes.
        tfSetSockOpt(data_listening_.number(), TM_SO_RCVTIMEO, 1000);
        // Both ports listen before a test can call put(), so no connection comes too early.
        start_test_thread([this] { serve(); });
    }

    int put(const std::string &folder = "/scans/today", const std::string &name = "page1.jpg")
    {
        return ftp_put_file({.server = "127.0.0.1" + folder,
                             .port = control_port,
                             .login = "ann",
                             .password = "secret"},
                            "/tmp/page", name, &is_cancelled);
    }

    // At 300,003 bytes this takes 19 reads of up to 16,384 bytes, and "end" shows that the last,
    // short one arrives too.
    const std::string content = std::string(300'000, 'x') + "end";
    // By command; "" is the greeting, and "end" the reply after the file's data.
    std::map<std::string, std::string> replies = {
        {"", "220-Welcome\r\n\r\n 220 of you\r\n220 Ready\r\n"},
        {"USER", "331 Password\r\n"},
        {"PASS", "230 In\r\n"},
        {"TYPE", "200 Binary\r\n"},
        {"PASV", "227 Entering (10,9,8,7,195,80)\r\n"},  // behind a NAT; port 50000
        {"MKD", "550 Exists\r\n"},
        {"SIZE", "550 None\r\n"},
        {"STOR", "150 Go on\r\n"},
        {"QUIT", "221 Bye\r\n"},
        {"end", "226 Stored\r\n"},
    };
    // A second try under a name such as "page1-48213.jpg" gets the ordinary replies again.
    std::map<std::string, std::string> replies_for_page1;  // the same, when the command names it
    std::string dialogue, stored;
    std::atomic<bool> is_cancelled = false;
    std::string cancelled_at;  // by the user, when the server gets this command
    std::size_t bytes_to_take = std::string::npos;  // then the server resets the data connection
    std::uint32_t pause_ticks = 0;  // before the server reads the first data, and before the last

private:
    void serve()
    {
        for (test_socket control; (control = listening_.accept()).is_open();)
            serve(control);
    }

    void serve(const test_socket &control)
    {
        control.write(replies[""]);
        for (std::string line; !(line = control.read_through("\r\n")).empty();) {
            dialogue += line;
            std::string command = line.substr(0, line.find_first_of(" \r"));
            // This comes before the reply, so the client already finds the upload cancelled when
            // it reads the answer.
            if (command == cancelled_at)
                is_cancelled = true;
            const bool names_page1 = line.ends_with("/page1.jpg\r\n");
            auto special = replies_for_page1.find(command);
            // A command without an entry gets an empty one here, which means silence.
            const std::string &reply = names_page1 && special != replies_for_page1.end()
                                           ? special->second
                                           : replies[command];
            control.write(reply);
            if (command == "STOR" && reply.starts_with("1")) {
                take_data();
                control.write(replies["end"]);
            } else if (command == "STOR") {
                // The client connects before it sends STOR. Left in the queue, that connection
                // would be taken for the next upload's.
                data_listening_.accept();  // which nobody will use
            }
        }
    }

    void take_data()
    {
        test_socket data = data_listening_.accept();
        if (bytes_to_take == std::string::npos) {
            tx_thread_sleep(pause_ticks);
            // Holds back the last 10,000 bytes, so that the second pause comes when the client may
            // have sent everything and is waiting in end_data().
            stored = data.read(content.size() - 10'000);
            tx_thread_sleep(pause_ticks);
            stored += data.read_to_end();
        } else {
            stored = data.read(bytes_to_take);
            data.reset();
        }
    }

    test_socket listening_, data_listening_;
};

TEST_F(Ftp, stores_a_file_whatever_address_the_server_gives)
{
    EXPECT_EQ(put(), 0);
    EXPECT_EQ(stored, content);
    // The folder is relative to the one where the login begins, so it has no "/" in front, and
    // each level gets its own MKD.
    EXPECT_EQ(dialogue, "USER ann\r\nPASS secret\r\nMKD scans/\r\nMKD scans/today/\r\nTYPE I\r\n"
                        "SIZE scans/today/page1.jpg\r\nPASV\r\n"
                        "STOR scans/today/page1.jpg\r\nQUIT\r\n");
}

TEST_F(Ftp, replaces_no_file_of_the_same_name)
{
    replies_for_page1 = {{"SIZE", "213 1000\r\n"}};
    EXPECT_EQ(put(), 0);
    EXPECT_EQ(dialogue.find("STOR scans/today/page1.jpg"), std::string::npos);
    EXPECT_THAT(dialogue, ContainsRegex("STOR scans/today/page1-[0-9]+.jpg\r\n"));

    stored = dialogue = "";
    // This server doesn't know SIZE, so the name seems free until STOR is refused. The retry then
    // needs a new data connection.
    replies_for_page1 = {{"SIZE", "500 What?\r\n"}, {"STOR", "553 Exists\r\n"}};
    EXPECT_EQ(put(), 0);
    EXPECT_THAT(dialogue, ContainsRegex("STOR scans/today/page1-[0-9]+.jpg\r\n"));
    EXPECT_EQ(stored, content);
}

TEST_F(Ftp, uses_a_folder_of_its_own_when_none_is_given)
{
    EXPECT_EQ(put(""), 0);
    EXPECT_THAT(dialogue, HasSubstr("MKD /Brivan_image/\r\n"));
    EXPECT_THAT(dialogue, HasSubstr("STOR /Brivan_image/page1.jpg\r\n"));
}

TEST_F(Ftp, logs_in_as_the_server_asks)
{
    replies["PASS"] = "332 Account\r\n";
    replies["ACCT"] = "230 In\r\n";
    EXPECT_EQ(put(), 0);
    EXPECT_THAT(dialogue, HasSubstr("ACCT noaccount\r\n"));
}

TEST_F(Ftp, waits_for_a_server_that_reads_slowly)
{
    // Less than the 60 seconds that send_data() allows without progress, but far more than the
    // five for a reply.
    pause_ticks = 50 * TX_TICKS_PER_SECOND;
    EXPECT_EQ(put(), 0);
    EXPECT_EQ(stored, content);
    EXPECT_EQ(dialogue.find("DELE"), std::string::npos);
}

TEST_F(Ftp, takes_back_a_file_that_was_refused_at_its_end)
{
    // The 452 is the reply to the upload, so take_back() sends DELE without waiting for another.
    replies["end"] = "452 Full\r\n";
    replies["DELE"] = "250 Gone\r\n";
    EXPECT_EQ(put(), FTP_REFUSED);
    EXPECT_THAT(dialogue, HasSubstr("DELE scans/today/page1.jpg\r\n"));
}

TEST_F(Ftp, takes_back_a_file_that_was_broken_off)
{
    // The server still answers "226 Stored" after the reset. take_back() reads that before it
    // sends DELE, and the result stays FTP_FAILED.
    bytes_to_take = 1000;
    replies["DELE"] = "250 Gone\r\n";
    EXPECT_EQ(put(), FTP_FAILED);
    EXPECT_THAT(dialogue, HasSubstr("DELE scans/today/page1.jpg\r\n"));
}

TEST_F(Ftp, breaks_an_upload_off_when_it_is_cancelled)
{
    cancelled_at = "STOR";
    replies["DELE"] = "250 Gone\r\n";
    EXPECT_EQ(put(), FTP_FAILED);
    EXPECT_EQ(stored, "");
    EXPECT_THAT(dialogue, HasSubstr("DELE scans/today/page1.jpg\r\n"));
}

TEST_F(Ftp, adds_no_command_through_a_name)
{
    // send() rejects the name at SIZE, the first command that contains it.
    EXPECT_EQ(put("/a", "b\r\nDELE c"), FTP_FAILED);
    EXPECT_EQ(dialogue.find("DELE"), std::string::npos);
}

// One changed answer and the result it must lead to. `command` is a key of `replies`, and `name`
// becomes part of the test's name, so it may hold only letters, digits and underscores.
struct refusal {
    const char *name;
    const char *command;
    const char *reply;
    int result;
};

class FtpRefusals : public Ftp, public testing::WithParamInterface<refusal> {};

TEST_P(FtpRefusals, are_reported_in_time)
{
    replies[GetParam().command] = GetParam().reply;
    std::uint32_t start = tx_time_get();
    EXPECT_EQ(put(), GetParam().result);
    // Allows one reply timeout of five seconds and a second to spare. A session that went on
    // asking after its first timeout would take longer.
    EXPECT_LT(tx_time_get() - start, 6 * TX_TICKS_PER_SECOND);
}

// In "no_room" nobody answers DELE, which takes up the five seconds. In "silence_at_the_end" the
// closed data connection ends the long wait of end_data(), and only the wait for the reply is
// left. "closed_port" names 5 * 256 + 6 = 1286, where nobody listens.
INSTANTIATE_TEST_SUITE_P(, FtpRefusals,
                         testing::Values(refusal{"login", "PASS", "530 No\r\n", FTP_LOGIN_REFUSED},
                                         refusal{"folder", "MKD", "553 No\r\n", FTP_REFUSED},
                                         refusal{"file", "STOR", "553 No\r\n", FTP_REFUSED},
                                         refusal{"no_room", "end", "452 Full\r\n", FTP_REFUSED},
                                         refusal{"silence", "", "", FTP_FAILED},
                                         refusal{"endless_greeting", "", "220-\r\n", FTP_FAILED},
                                         refusal{"silence_at_the_end", "end", "", FTP_FAILED},
                                         refusal{"no_port", "PASV", "227 Entering\r\n", FTP_FAILED},
                                         refusal{"closed_port", "PASV", "227 (1,2,3,4,5,6)\r\n",
                                                 FTP_NO_DATA_CONNECTION}),
                         [](const auto &info) { return info.param.name; });

TEST_F(Ftp, survives_damaged_replies)
{
    const std::map<std::string, std::string> good = replies;
    // The fixed seed gives the same damage in each run.
    std::mt19937 random{1};
    for (int round = 0; round < 300; ++round) {
        // Starting from the good replies also drops the empty entries that serve() has added; with
        // one of those, the remainder by damaged.size() below would divide by zero.
        replies = good;
        std::string &damaged = std::next(replies.begin(), random() % replies.size())->second;
        std::size_t at = random() % damaged.size();
        switch (random() % 3) {
        case 0:
            damaged[at] = static_cast<char>(random());
            break;
        case 1:
            damaged.erase(at, random() % 8);
            break;
        default:
            // Up to 4999 more characters, so a line can outgrow the limit in read_line().
            damaged.insert(at, std::string(random() % 5000, damaged[at]));
        }
        // Any result will do, as long as the call returns.
        put();
    }
    EXPECT_GT(std::ranges::count(dialogue, '\n'), 300) << "the server was asked in most rounds";
}

TEST_F(Ftp, tells_whether_a_server_can_be_reached)
{
    constexpr std::uint16_t closed_port = 2121;
    // A login must be given, since ftp_connect_test() returns false without one, though it is
    // never sent.
    EXPECT_TRUE(ftp_connect_test({"127.0.0.1/scans", control_port, "ann"}));
    EXPECT_FALSE(ftp_connect_test({"127.0.0.1/scans", closed_port, "ann"}));
}

}  // namespace
