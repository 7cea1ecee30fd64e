#include "common/network/email/email.h"

#include "common/network/email/email_cmd.h"
#include "common/network/email/mime.h"
#include "common/network/email/smtp_settings.h"
#include "common/settings/oid/oid_names.h"
#include "testing/board_fixture.h"
#include "testing/command.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

std::span<const std::byte> bytes(std::string_view text)
{
    return std::as_bytes(std::span{text});
}

TEST(Mime, headers_keep_to_their_lines)
{
    email_message message{.from = "p@example.org",
                          .to = {"ann@example.org", "bob@example.org"},
                          .cc = {"c@example.org"},
                          .subject = "Two\r\nBcc: pages"};
    EXPECT_EQ(mime_beginning(message),
              "From: p@example.org\r\n"
              "Subject: TwoBcc: pages\r\n"
              "To: ann@example.org, bob@example.org\r\n"
              "Cc: <c@example.org>\r\n"
              "MIME-Version: 1.0\r\n"
              "Content-Type: multipart/mixed; boundary=\"__MIME_Section_Boundary__\"\r\n\r\n");
}

TEST(Mime, a_mail_has_an_identifier_and_a_date_once_the_time_is_known)
{
    constexpr std::time_t sunday = 1'798'391'400;
    EXPECT_THAT(mime_stamp("p@example.org", sunday),
                MatchesRegex("Date: Sun, 27 Dec 2026 17:10:00 [+]0000\r\n"
                             "Message-ID: <[0-9a-f]+@example.org>\r\n"));
    EXPECT_THAT(mime_stamp("p@example.org", {}), StartsWith("Message-ID: <"));
    EXPECT_NE(mime_stamp("p@example.org", {}), mime_stamp("p@example.org", {}));
}

TEST(Mime, other_scripts_are_encoded_with_whole_characters)
{
    email_message message{.body = "Büro"};
    for (int i = 0; i < 20; ++i)
        message.subject += "打";
    std::string text = mime_beginning(message);
    EXPECT_THAT(text, HasSubstr("Subject: =?UTF-8?B?5omT5omT5omT5omT5omT5omT5omT5omT5omT5omT5omT"
                                "5omT5omT5omT5omT?=\r\n =?UTF-8?B?5omT5omT5omT5omT5omT?=\r\n"));
    EXPECT_THAT(text, HasSubstr("charset=utf-8\r\n"));
    EXPECT_THAT(text, HasSubstr("\r\n\r\nQsO8cm8=\r\n\r\n"));
}

TEST(Mime, attachments_are_declared_as_what_they_are)
{
    EXPECT_THAT(mime_attachment_header("a.jpg"), HasSubstr("image/jpeg; name=\"a.jpg\""));
    EXPECT_THAT(mime_attachment_header("a.tiff"), HasSubstr("image/tiff;"));
    EXPECT_THAT(mime_attachment_header("a.pdf"), HasSubstr("application/pdf;"));
}

TEST(Mime, base64_has_lines_of_76_characters)
{
    std::string data(mime_bytes_per_line, 'a');
    std::string line = mime_base64(bytes(data));
    EXPECT_EQ(line.find("\r\n"), 76u);
    EXPECT_EQ(mime_base64(bytes(data + "b")), line + "Yg==\r\n");
    EXPECT_EQ(mime_base64({}), "");
}

class SmtpSettings : public power_test {};

void start()
{
    start_platform();
    oid_controller_init();
    net_smtp_vars_init();
}

TEST_F(SmtpSettings, survive_a_restart)
{
    run([](test_board &) {
        start();
        EXPECT_EQ(email_from_settings().port, 25);
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_SERVER, 0, "mail.example.org"), 0);
        EXPECT_EQ(oid_set_uint32(OID_NETWORK_SMTP_PORT, 0, 587), 0);
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_USER_PASSWORD, 0, "secret"), 0);
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_CLIENT_ADDRESS4, 0, "d@example.org"), 0);
        EXPECT_EQ(oid_set_uint32(OID_NETWORK_SMTP_EMAIL_PAPERJAM, 0, 1), 0);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        email_message message = email_from_settings();
        EXPECT_EQ(message.server, "mail.example.org");
        EXPECT_EQ(message.port, 587);
        EXPECT_EQ(message.password, "secret");
        EXPECT_STREQ(net_smtp_get_vars().alert_address[3], "d@example.org");
        EXPECT_EQ(net_smtp_get_vars().alert_paper_jam, 1);
    });
}

TEST_F(SmtpSettings, keep_their_password_to_themselves)
{
    run([](test_board &) {
        start();
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_USER_PASSWORD, 0, "secret"), 0);
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_USER_PASSWORD, 0, ""), 0);
        EXPECT_EQ(email_from_settings().password, "secret");
        EXPECT_EQ(oid_text(OID_NETWORK_SMTP_USER_PASSWORD), "");
    });
}

TEST_F(SmtpSettings, refuse_what_is_too_long)
{
    run([](test_board &) {
        start();
        EXPECT_EQ(oid_set_string(OID_NETWORK_SMTP_SERVER, 0, std::string(63, 's').c_str()), 0);
        EXPECT_NE(oid_set_string(OID_NETWORK_SMTP_SERVER, 0, std::string(64, 't').c_str()), 0);
        EXPECT_EQ(oid_text(OID_NETWORK_SMTP_SERVER), std::string(63, 's'));
    });
}

class EmailCommands : public board_test {};

TEST_F(EmailCommands, take_only_numbers_that_fit)
{
    email_cmd_register();
    run_command("email open");
    EXPECT_THAT(run_command("email getset port 0x24b"), HasSubstr("Set email port to 0x24b"));
    for (const char *line :
         {"email getset port smtp", "email getset port 70000", "email getset ssl yes"})
        EXPECT_THAT(run_command(line), HasSubstr("Usage")) << line;
}

}  // namespace
